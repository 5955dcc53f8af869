import { html, render } from 'lit-html'
import { CODE_LENGTH } from '../desktop/shared/code-length'
import { failure, type Outcome } from '../desktop/shared/outcome'
import { textForPeople } from './channels'
import { CODE_LEFT_MS, whenLeft } from './when-left'

export interface DigitPadOptions {
  placeholder: string
  /** What the button says that sends the code. */
  action: string
  /** Codes are tested by the main process; no page knows one. */
  send: (code: string) => Promise<Outcome>
  /** Said when the code was right. */
  done: string
  /** Stands beside the button that sends the code. */
  beside?: unknown
  /** For codes that everybody in the room may see. */
  legible?: boolean
}

/** Takes a code of up to six digits, with keys of its own: whiteboards have no keyboard. Goes with digit-pad.css. */
export function createDigitPad(place: HTMLElement, { placeholder, action, send, done, beside, legible = false }: DigitPadOptions) {
  let prompt = ''
  let said: { text: string; tone?: 'danger' | 'good' } = { text: '' }
  let busy = false

  const input = () => place.querySelector('input') as HTMLInputElement

  function edit(code: string): void {
    input().value = code.replace(/\D/g, '').slice(0, CODE_LENGTH)
    say({ text: prompt })
  }

  function say(next: typeof said): void {
    said = next
    draw()
  }

  async function submit(event: Event): Promise<void> {
    event.preventDefault()
    if (busy) return
    busy = true
    const outcome = await send(input().value).catch((error): Outcome => failure(textForPeople(error) || '请再试一次。'))
    busy = false
    input().value = ''
    say(outcome.success ? { text: done, tone: 'good' } : { text: outcome.message, tone: 'danger' })
    input().focus()
  }

  const key = (label: string, press: () => void, kind = '') =>
    html`<button type="button" class=${`key ${kind}`} @click=${press}>${label}</button>`
  const digit = (name: string) => key(name, () => edit(input().value + name))

  function draw(): void {
    render(
      html`<form class="digit-pad" @submit=${submit}>
        <input class="input" type=${legible ? 'text' : 'password'} inputmode="none" autocomplete="off" placeholder=${placeholder}
          aria-label=${placeholder} @input=${() => edit(input().value)}>
        <p class=${`said ${said.tone ?? ''}`} role="status">${said.text}</p>
        <div class="keys" role="group" aria-label="触摸数字键盘" @pointerdown=${keepFocus} @mousedown=${keepFocus}>
          ${[...'123456789'].map(digit)}
          ${key('清空', () => edit(''), 'word')}${digit('0')}${key('删除', () => edit(input().value.slice(0, -1)), 'word')}
        </div>
        <div class="answers">${beside}<button class="button">${action}</button></div>
      </form>`,
      place,
    )
  }

  draw()
  whenLeft(
    CODE_LEFT_MS,
    () => input().value && edit(''),
    () => busy,
    place,
  )
  return {
    /** Begins anew; `text` is what people read until they get something wrong. */
    reset(text: string): void {
      // On a slow PC somebody may type before the page knows what to say.
      if (prompt) input().value = ''
      prompt = text
      say({ text })
      input().focus()
    },
  }
}

/** Keys pressed with a finger leave the focus in the field, so that Enter still sends the code. */
const keepFocus = (event: Event) => event.preventDefault()
