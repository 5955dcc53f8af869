import { html, render } from 'lit-html'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { chosenShortcuts, defaultShortcuts, MOST_SHORTCUTS, SHORTCUTS, type Shortcut } from '../../shared/home-shortcuts'

declare global {
  interface Window {
    /** Opens the seating plan and calls a pupil at random. */
    triggerSeatRandomCall?: () => void
  }
}

const KEY = 'v3.home.shortcuts.v1'

let selection = read()

function read(): Shortcut[] {
  try {
    return chosenShortcuts(JSON.parse(localStorage.getItem(KEY) ?? 'null'))
  } catch {
    return defaultShortcuts()
  }
}

/** Shows the class's own way to its tools. `navigate` and `redraw` are the navigation's. */
export function append(container: HTMLElement, navigate: (area: string, entry: string) => void, redraw: () => void): void {
  const open = ({ id, area, entry }: Shortcut) => {
    // The tool's own tabs come up where the shortcut was, and must not take a second press.
    takeNoPress()
    if (id === 'random' && window.triggerSeatRandomCall) window.triggerSeatRandomCall()
    else navigate(area, entry)
  }
  render(
    html`${selection.map(
      (shortcut) =>
        html`<button class="v3-home-shortcut" data-shortcut=${shortcut.id} @click=${() => open(shortcut)}>${shortcut.label}</button>`,
    )}<button class="v3-customize-shortcuts" data-customize-shortcuts @click=${() => edit(redraw)}>＋ 自定义</button>`,
    container,
  )
}

function edit(redraw: () => void): void {
  if (document.getElementById('v3-shortcut-editor')) return
  const dialog = document.createElement('dialog')
  dialog.id = 'v3-shortcut-editor'
  dialog.setAttribute('aria-labelledby', 'v3-shortcut-title')
  dialog.onclose = () => dialog.remove()
  let working = selection
  let status = ''

  const change = (next: Shortcut[]) => {
    working = next
    status = ''
    draw()
  }
  /** Lets a shortcut change places with the next one. */
  const swap = (at: number) => {
    const [one, next] = working.slice(at, at + 2)
    if (one && next) change([...working.slice(0, at), next, one, ...working.slice(at + 2)])
  }
  const save = () => {
    try {
      localStorage.setItem(KEY, JSON.stringify(working.map(({ id }) => id)))
    } catch {
      status = '本机保存失败，请重试。'
      return draw()
    }
    selection = working
    dialog.close()
    redraw()
    document.querySelector<HTMLElement>('[data-customize-shortcuts]')?.focus()
  }

  const chosen = (shortcut: Shortcut, at: number) => html`
    <li>
      <span class="grow">${shortcut.label}</span>
      <button class="button quiet icon-only" aria-label="上移${shortcut.label}" ?disabled=${at === 0} @click=${() => swap(at - 1)}>↑</button>
      <button class="button quiet icon-only" aria-label="下移${shortcut.label}" ?disabled=${at === working.length - 1} @click=${() => swap(at)}>↓</button>
      <button class="button quiet" @click=${() => change(working.filter((one) => one !== shortcut))}>移除</button>
    </li>`
  const available = (shortcut: Shortcut) => html`
    <button class="button soft" ?disabled=${working.length >= MOST_SHORTCUTS} @click=${() => change([...working, shortcut])}>＋ ${shortcut.label}</button>`

  function draw() {
    render(
      html`
        <h2 id="v3-shortcut-title">自定义首页快捷功能</h2>
        <p>最多显示6项，点击箭头调整顺序。仅保存在这台电脑。</p>
        <ol class="list">${working.length ? working.map(chosen) : html`<li class="faint">暂未选择快捷功能</li>`}</ol>
        <h3>添加常用功能</h3>
        <div class="available">${SHORTCUTS.filter((shortcut) => !working.includes(shortcut)).map(available)}</div>
        <p role="status" class="problem">${status}</p>
        <div class="buttons">
          <button class="button quiet" @click=${() => change(defaultShortcuts())}>恢复默认</button>
          <button class="button soft" @click=${() => dialog.close()}>取消</button>
          <button class="button" @click=${save}>保存</button>
        </div>`,
      dialog,
    )
  }

  draw()
  document.body.append(dialog)
  dialog.showModal()
}
