import { html, render } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { element } from '../../../page-kit/element'
import { drawIcons, icon } from '../../../page-kit/icons'
import { nameWidth } from '../../../page-kit/name-width'
import { reportDrag } from '../../../page-kit/report-drag'
import type { TrayRandomCallBridge } from '../../shared/channels'
import { createRandomCall, drawableCount, type RandomCall, type RandomCallState } from '../../shared/random-call'
import type { DrawnScheme } from '../../shared/random-call-roster'

declare const trayRandomCall: TrayRandomCallBridge

let call: RandomCall | undefined
let state: RandomCallState | undefined
let schemes: DrawnScheme[] = []
let form: 'count' | 'group' | null = null
let count = 1

drawIcons()
showName('准备中', { badge: '准备中', hint: '正在读取班级名单' })
element('close').onclick = () => close()
reportDrag(element('panel'), trayRandomCall.drag, 'button, input, select, label, #controls, #drawn')

trayRandomCall.onRoster((roster) => {
  schemes = roster.schemes
  element('class-name').textContent = roster.className.trim()
  element('class-name').hidden = !roster.className.trim()
  call = createRandomCall({ roster, after, random: Math.random, changed })
  call.resetRound()
})

window.onkeydown = (event) => {
  if (event.key === 'Escape') {
    if (form) openForm(null)
    else close()
  }
  if (event.key !== ' ' || (event.target as Element).closest?.('input, select, button')) return
  event.preventDefault()
  // Held down, it would switch to and fro.
  if (event.repeat) return
  if (state?.roll) call?.togglePause()
  else call?.drawMore(1)
}

function after(ms: number, run: () => void) {
  const timer = setTimeout(run, ms)
  return () => clearTimeout(timer)
}

function changed(now: RandomCallState) {
  const isNewName = now.drawn.length !== (state?.drawn.length ?? 0)
  state = now
  if (now.roll) form = null
  draw(now)
  if (isNewName) element('names').lastElementChild?.scrollIntoView()
}

function draw(now: RandomCallState) {
  const { group } = now
  showName(now.all ? now.shown : '暂无学生', wordsFor(now), now.roll)
  element('pool').hidden = !now.all
  element('pool').textContent = `剩 ${now.remaining}/${now.all} 人`
  element('drawn').hidden = !now.drawn.length
  element('drawn-count').textContent = `${now.drawn.length} 人`
  element('group').hidden = !group
  element('group').textContent = group && `抽中小组：${group.name}（${group.members} 人）`
  render(
    now.drawn.map((name) => html`<li>${name}</li>`),
    element('names'),
  )
  element('controls').hidden = !now.roll && !now.drawn.length && !now.group
  render(now.roll ? rollControls(now.roll) : [openedForm(now), drawControls(now)], element('controls'))
}

function showName(name: string, { badge, hint }: { badge: string; hint: string }, roll: RandomCallState['roll'] = null) {
  element('badge').textContent = badge
  element('badge').classList.toggle('live', roll !== null && !roll.paused)
  element('name').textContent = name
  element('name').className = roll ? 'rolling' : state?.drawn.length ? 'drawn' : ''
  element('name').style.setProperty('--width', `${nameWidth(name)}`)
  element('hint').textContent = hint
}

function wordsFor({ roll, all, remaining, drawn, target, group, lastMode }: RandomCallState) {
  if (roll?.paused) return { badge: '已暂停', hint: '已暂停滚动，点击“继续”或“立即定格”' }
  if (roll?.kind === 'group') return { badge: '小组抽取中', hint: '正在从班级分组中随机抽取...' }
  if (roll) return { badge: '随机抽取中', hint: `正在抽取第 ${drawn.length + 1} 名（本轮目标共 ${target} 名）` }
  if (!all) return { badge: '暂无名单', hint: '当前班级没有可点名的学生' }
  if (lastMode === 'group' && group) {
    return { badge: '抽中学习小组', hint: `已从${schemes.length > 1 ? '所选方案' : '班级分组'}中随机抽中小组` }
  }
  if (!remaining) return { badge: '本轮已全部抽完', hint: `已抽取全部 ${drawn.length} 名同学，点击“重新一轮”可再次点名` }
  return { badge: '本轮抽中', hint: `请这位同学准备回答 · 本轮已抽 ${drawn.length} 人` }
}

const rollControls = ({ paused }: { paused: boolean }) =>
  html`<div class="roll">
    <button class="button soft" @click=${() => call?.togglePause()}>${icon(paused ? 'play' : 'pause')}${paused ? '继续' : '暂停'}</button>
    <button class="button" @click=${() => call?.finishRoll()}>${icon('check')}立即定格</button>
  </div>`

function drawControls({ remaining }: RandomCallState) {
  const more = (people: number, label: string, kind = 'button soft') =>
    html`<button class=${kind} ?disabled=${remaining < people} @click=${() => call?.drawMore(people)}>${label}</button>`
  // An opened form has the main button.
  const main = form ? 'button soft' : 'button'
  return html`<div class="draw">
    ${more(1, '再抽 1 人', main)}${more(2, '+2 人')}${more(3, '+3 人')}
    <button class="button soft" aria-expanded=${form === 'count'} ?disabled=${!remaining} @click=${toggleCount}>自定义</button>
    ${
      schemes.length
        ? html`<button class="button soft" aria-expanded=${form === 'group'} @click=${drawGroup}>抽小组</button>`
        : html`<small>按住空白处可拖动窗口</small>`
    }
    <button class=${remaining ? 'button soft' : main} @click=${() => call?.resetRound()}>重新一轮</button>
  </div>`
}

function openedForm({ remaining }: RandomCallState) {
  if (form === 'count') {
    const most = Math.max(1, remaining)
    return html`<form @submit=${submit(() => call?.drawMore(count))}>
      <label for="count">连续抽取</label>
      <div class="stepper">
        <button type="button" class="button soft" aria-label="减少 1 人" ?disabled=${count <= 1} @click=${() => setCount(count - 1)}>−</button>
        <input id="count" class="input" inputmode="numeric" autocomplete="off" .value=${live(`${count}`)} @input=${typeCount}>
        <button type="button" class="button soft" aria-label="增加 1 人" ?disabled=${count >= most} @click=${() => setCount(count + 1)}>+</button>
        人
      </div>
      ${formButtons}
    </form>`
  }
  if (form !== 'group') return null
  return html`<form @submit=${submit(() => call?.drawGroup(Number((element('scheme') as HTMLSelectElement).value)))}>
      <label for="scheme">分组方案</label>
      <select id="scheme" class="input">${schemes.map(({ name }, position) => html`<option value=${position}>${name}</option>`)}</select>
      ${formButtons}
    </form>`
}

const formButtons = html`<button type="button" class="button quiet" @click=${() => openForm(null)}>取消</button>
  <button class="button">开始抽取</button>`

const submit = (draw: () => void) => (event: Event) => {
  event.preventDefault()
  draw()
}

function openForm(opened: typeof form) {
  form = opened
  if (state) draw(state)
}

function toggleCount() {
  if (form === 'count') return openForm(null)
  count = drawableCount(4, state?.remaining ?? 1)
  openForm('count')
  const field = element('count') as HTMLInputElement
  field.focus()
  field.select()
}

function drawGroup() {
  if (schemes.length === 1) return call?.drawGroup(0)
  openForm(form === 'group' ? null : 'group')
  if (form) element('scheme').focus()
}

function setCount(wanted: string | number) {
  count = drawableCount(wanted, state?.remaining ?? 1)
  if (state) draw(state)
}

function typeCount({ target }: Event) {
  const field = target as HTMLInputElement
  const typed = field.value
  setCount(typed)
  field.value = `${count}`
  // The next digit takes the place of a corrected one instead of joining it.
  if (field.value !== typed) field.select()
}
