import { html, render } from 'lit-html'
import { ask, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { icon } from '../../../page-kit/icons'
import { remembersPassPhrase } from './login-state'
import type { Preferences } from './preferences'

const letterRows = ['qwertyuiop', 'asdfghjkl', 'zxcvbnm']

type Needs = { preferences: Preferences; showError(message: string): void; active(): boolean }

/** The pass phrase, typed on the page's own keys: whiteboards have no keyboard, and the system's would cover half the page. */
export function createPassPhrasePanel({ preferences, showError, active }: Needs) {
  const field = element('pass-phrase') as HTMLInputElement
  const remember = element('remember') as HTMLInputElement
  const loginButton = element('login') as HTMLButtonElement
  let letters = false
  let capitals = false
  // The letters' first labels are capitals, as on a keyboard; they tell the case only once ⇧ was pressed.
  let labelsInCapitals = true
  let buttonTimer = 0

  /** Whether the PC's own pass phrase counts: dots stand for it until somebody types another one. */
  let isRemembered = false
  const { placeholder } = field
  const useRemembered = (isThere: boolean) => {
    isRemembered = isThere
    field.classList.toggle('remembered', isThere)
    field.placeholder = isThere ? '••••••' : placeholder
  }

  const append = (text: string) => {
    useRemembered(false)
    field.value += text
    field.scrollLeft = field.scrollWidth
  }
  const removeLast = () => {
    useRemembered(false)
    field.value = field.value.slice(0, -1)
  }
  const clear = () => {
    useRemembered(false)
    field.value = ''
  }
  const flipKeypad = () => {
    letters = !letters
    drawKeypad()
  }
  const flipShift = () => {
    capitals = !capitals
    labelsInCapitals = capitals
    drawKeypad()
  }

  function drawKeypad() {
    const backspace = html`<button type="button" class="key action" @click=${removeLast}>${icon('backspace')}<span class="spoken">⌫</span></button>`
    const empty = html`<button type="button" class="key action" @click=${clear}>清空</button>`
    const digit = (name: string) => html`<button type="button" class="key" @click=${() => append(name)}>${name}</button>`
    const letter = (name: string) =>
      html`<button type="button" class="key" data-letter @click=${() => append(capitals ? name.toUpperCase() : name)}
        >${labelsInCapitals ? name.toUpperCase() : name}</button>`
    const [top, middle, bottom] = letterRows.map((row) => [...row].map(letter))

    render(
      letters
        ? html`<div class="letters">
            <div>${top}</div>
            <div>${middle}</div>
            <div>
              <button type="button" class="key action" aria-pressed=${capitals} @click=${flipShift}>${icon('shift')}<span class="spoken">⇧</span></button>
              ${bottom}${backspace}
            </div>
            <div><button type="button" class="key action" @click=${flipKeypad}>123</button>${empty}</div>
          </div>`
        : html`<div class="digits">${[...'123456789'].map(digit)}${backspace}${digit('0')}${empty}</div>`,
      element('keypad'),
    )
    const [short, long] = letters ? ['123', '数字键盘'] : ['ABC', '字母键盘']
    render(html`<b>${short}</b><span>${long}</span>`, element('switch-keypad'))
  }

  function drawReveal() {
    render(icon(field.type === 'password' ? 'eye' : 'eye-off'), element('reveal'))
  }

  function giveButtonBack() {
    clearTimeout(buttonTimer)
    loginButton.textContent = '登录'
    loginButton.disabled = false
  }

  function logIn() {
    const token = field.value.trim()
    if (!token && !isRemembered) return showError('请输入口令')
    loginButton.textContent = '登录中...'
    loginButton.disabled = true
    localStorage.setItem('rememberToken', String(remember.checked))
    if (!remember.checked) tell('remember-pass-phrase', '')
    preferences.send()
    tell('login', isRemembered ? { remembered: true } : { token, remember: remember.checked })
    // A login that was overtaken by another one ends without an answer.
    buttonTimer = window.setTimeout(giveButtonBack, 3000)
  }

  async function restore() {
    const stored = localStorage.getItem('rememberToken')
    remember.checked = remembersPassPhrase(stored, localStorage.getItem('v3RememberPreferenceChosen') === 'true')
    if (remember.checked) localStorage.setItem('rememberToken', 'true')

    // Earlier versions kept the pass phrase here in plain.
    const plain = localStorage.getItem('savedToken')
    localStorage.removeItem('savedToken')
    if (!remember.checked) return
    if (plain) tell('remember-pass-phrase', plain)
    const isThere = await ask('has-remembered-pass-phrase')
    if (remember.checked && !field.value) useRemembered(isThere)
  }

  loginButton.onclick = logIn
  element('switch-keypad').onclick = flipKeypad
  element('reveal').onclick = () => {
    field.type = field.type === 'password' ? 'text' : 'password'
    element('reveal').title = field.type === 'password' ? '显示口令' : '隐藏口令'
    drawReveal()
  }
  remember.onchange = () => {
    localStorage.setItem('v3RememberPreferenceChosen', 'true')
    localStorage.setItem('rememberToken', String(remember.checked))
    if (remember.checked) return
    useRemembered(false)
    tell('remember-pass-phrase', '')
  }
  // Keys pressed with a finger leave the focus where it is, so that Enter still logs in.
  element('keypad').onpointerdown = element('keypad').onmousedown = (event) => event.preventDefault()

  document.addEventListener('keydown', (event) => {
    const { key } = event
    const target = event.target as HTMLElement
    if (!active() || document.querySelector('dialog[open]') || event.ctrlKey || event.altKey || event.metaKey) return
    if (/^[0-9a-zA-Z]$/.test(key)) append(key)
    else if (key === 'Backspace') removeLast()
    else if (key === 'Enter' && !target.closest('#switch-keypad, [data-letter], #carousel')) {
      // Otherwise the focused button would be pressed as well.
      event.preventDefault()
      loginButton.click()
    }
  })

  drawKeypad()
  drawReveal()
  restore().catch((error) => console.warn('[login] The remembered pass phrase could not be read:', error))

  return { giveButtonBack }
}
