import { html, render } from 'lit-html'
import { chinaClock, chinaDate } from '../../app/desktop/shared/china-time'
import type { MenuEntry, TrayLook } from '../wire'
import { hear, tell } from './line'
import { cover, currentStack, primaryDisplay, taskbarHeight, views, whenWindowsChange } from './windows'

// The bar at the lower edge: open windows, the tray with its menus and balloons, the time.

const bar = document.getElementById('taskbar') as HTMLElement
const above = document.getElementById('notices') as HTMLElement
const trays = new Map<number, TrayLook>()
let clockAhead = 0
let menu: TrayLook | null = null
let notices: { title: string; text: string }[] = []

function draw() {
  const display = primaryDisplay()
  if (display) {
    const { bounds, workArea } = display
    const y = workArea.y + workArea.height
    cover(bar, { ...bounds, y, height: bounds.y + bounds.height - y })
    bar.style.zIndex = String(taskbarHeight())
    const { left, width, top } = bar.style
    Object.assign(above.style, { left: `calc(${left} + ${width})`, top })
  }
  const shown = [...views.values()].filter(({ look }) => look.taskbar)
  const { focused } = currentStack()
  const now = Date.now() + clockAhead
  render(
    html`<nav>${shown.map(({ id, look, frame }) => {
      const act = () => tell(id === focused && !look.minimized ? 'minimize' : 'restore', id)
      return html`<button class=${id === focused ? 'focused' : ''} @click=${act}>
        ${look.icon ? html`<img src=${look.icon} alt="">` : ''}<span>${look.title || frame.dataset.page}</span></button>`
    })}</nav>
    ${[...trays.values()].map(
      (tray) => html`<button class="tray" data-tray title=${tray.tooltip}
        @click=${() => tell('trayEvent', tray.id, 'click')}
        @dblclick=${() => tell('trayEvent', tray.id, 'double-click')}
        @contextmenu=${(event: Event) => openMenu(event, tray)}>
        ${tray.icon ? html`<img src=${tray.icon} alt=${tray.tooltip}>` : '●'}</button>`,
    )}
    <time>${chinaClock(now)}<small>${chinaDate(now).replace(/-0?/g, '/')}</small></time>`,
    bar,
  )
  render(
    html`${notices.map(
      (notice) =>
        html`<div class="balloon" role="status" @click=${() => dismiss(notice)}><b>${notice.title}</b><p>${notice.text}</p></div>`,
    )}
    ${menu ? html`<div class="shade" @pointerdown=${closeMenu}></div>${menuOf(menu.id, menu.menu ?? [])}` : ''}`,
    above,
  )
}

function openMenu(event: Event, tray: TrayLook) {
  event.preventDefault()
  tell('trayEvent', tray.id, 'right-click')
  if (!tray.menu) return
  menu = tray
  draw()
}

function closeMenu() {
  menu = null
  draw()
}

function menuOf(tray: number, entries: MenuEntry[]): unknown {
  return html`<menu>${entries.map(({ kind, label, enabled, checked, path, entries }) => {
    if (kind === 'separator') return html`<li role="separator"></li>`
    const choose = () => {
      closeMenu()
      tell('trayMenu', tray, path)
    }
    return html`<li>
      <button role="menuitem" ?disabled=${!enabled} @click=${kind === 'submenu' ? null : choose}>
        <i>${checked ? '✓' : ''}</i>${label}${kind === 'submenu' ? html`<i>›</i>` : ''}</button>
      ${kind === 'submenu' ? menuOf(tray, entries) : ''}</li>`
  })}</menu>`
}

function notify(title: string, text: string) {
  const notice = { title, text }
  notices = [...notices, notice].slice(-4)
  draw()
  setTimeout(() => dismiss(notice), 6000)
}

function dismiss(notice: (typeof notices)[number]) {
  notices = notices.filter((other) => other !== notice)
  draw()
}

hear('tray', (look) => {
  trays.set(look.id, look)
  draw()
})
hear('trayGone', (id) => {
  trays.delete(id)
  draw()
})
hear('clock', (ahead) => {
  clockAhead = ahead
  draw()
})
hear('balloon', notify)
hear('note', (text) => notify('客户端请求', text))

export function clearTaskbar() {
  trays.clear()
  menu = null
  draw()
}

whenWindowsChange(draw)
setInterval(draw, 10_000)
