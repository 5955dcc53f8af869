import { html, nothing, render, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { type IconName, icon } from '../../../page-kit/icons'
import type { WallpaperModule } from '../../../wallpaper/shared/channels'
import type { EdgeEntry, EdgeShortcutsBridge, EdgeShortcutsState } from '../../shared/channels'
import type { MenuId, ShortcutId } from '../../shared/edge-shortcuts-model'

const ACTIVITY_EVERY_MS = 500

/** The panel's half of the page. It keeps nothing but the choice that is not saved yet. */
export function createPanel(edge: EdgeShortcutsBridge): (state: EdgeShortcutsState) => void {
  let state: EdgeShortcutsState | undefined
  let selection: ShortcutId[] = []
  let ignoresMouse = false

  function draw(next: EdgeShortcutsState): void {
    const before = state?.view
    state = next
    if (before !== next.view) {
      // The window takes the mouse again whenever it turns to something else.
      ignoresMouse = false
      if (next.view === 'customizing') selection = next.items
    }
    render([drawMain(next), drawSecondary(next)], document.body)
    if (before === 'customizing' && next.view === 'menu') document.getElementById('add')?.focus()
    if (before !== 'customizing' && next.view === 'customizing') document.querySelector<HTMLElement>('.list input')?.focus()
  }

  function drawMain(now: EdgeShortcutsState): TemplateResult {
    const { view, side, pinned, busy, error, remaining, autoHideSeconds, menuHeight, grows } = now
    const isCustomizing = view === 'customizing'
    return html`
      <main class="panel" style="height: ${menuHeight}px; align-self: ${grows === 'up' ? 'end' : 'start'}">
        <header>
          <button id="grip" aria-label="拖动侧栏" title="按住可拖动侧栏位置">${icon('grip')}</button>
          <button aria-label=${pinned ? '取消固定' : '固定展开'} title=${pinned ? '取消固定' : '固定展开'} aria-pressed=${pinned}
            @click=${() => edge.pin()}>${icon('pin')}</button>
          <button aria-label="收起快捷面板" title="收起" @click=${() => edge.collapse()}>${icon(side === 'right' ? 'next' : 'back')}</button>
        </header>
        ${isCustomizing ? drawChooser(now) : drawMenu(now)}
        ${error ? html`<p class="error" role="alert">${error}</p>` : nothing}
        <footer>
          ${
            isCustomizing
              ? html`
                <button @click=${() => edge.customize(false)}>取消</button>
                <button class="main" ?disabled=${!chosen(now).length} @click=${() => edge.saveItems(selection)}>保存</button>`
              : html`
                <button title="快捷入口设置" ?disabled=${busy} @click=${() => edge.action('settings')}>设置</button>
                <button aria-label="关闭侧栏" title="关闭侧栏，可在客户端设置中重新开启" ?disabled=${busy} @click=${() => edge.close()}>关闭</button>`
          }
          <p role="status">${statusOf(now)}</p>
          ${remaining === null ? nothing : html`<i style="scale: ${remaining / autoHideSeconds} 1"></i>`}
        </footer>
      </main>`
  }

  const drawMenu = ({ menu, busy, view }: EdgeShortcutsState) => html`
    <div class="list" role="group" aria-label="常用功能">
      ${menu.map(({ id, label, icon: name, toggle }) => {
        const opens = { readingGroup: 'reading', wallpaperModules: 'wallpaper' }[id as string]
        return html`<button ?disabled=${busy} title=${toggle?.title ?? nothing} aria-pressed=${toggle?.isOn ?? nothing}
          aria-expanded=${opens ? view === opens : nothing} @click=${() => press(id)}>${icon(name as IconName)}${label}</button>`
      })}
      <button id="add" class="add" aria-label="添加或移除快捷功能" ?disabled=${busy} @click=${() => edge.customize(true)}>${icon('plus')}自定义</button>
    </div>`

  function press(id: MenuId): void {
    if (id === 'readingGroup') edge.readingMenu(state?.view !== 'reading')
    else if (id === 'wallpaperModules') edge.wallpaper({ action: state?.view === 'wallpaper' ? 'close' : 'open' })
    else edge.action(id)
  }

  /** The chosen entries that this client can open; the others keep their place in the list. */
  const chosen = ({ catalog }: EdgeShortcutsState) => catalog.filter(({ id }) => selection.includes(id))

  /** Draws the list to choose from in the order that it had when it opened: nothing jumps away under a finger. */
  function drawChooser(now: EdgeShortcutsState): TemplateResult {
    const { catalog, items } = now
    const sorted = [...catalog.filter(({ id }) => !items.includes(id)), ...catalog.filter(({ id }) => items.includes(id))]
    const change = ({ id }: EdgeEntry<ShortcutId>) => {
      selection = selection.includes(id) ? selection.filter((other) => other !== id) : [...selection, id]
      draw(now)
    }
    return html`
      <h2>自定义快捷<span class="numbers">${chosen(now).length}/${catalog.length}</span></h2>
      <div class="list" role="group" aria-label="自定义侧边栏快捷功能">
        ${sorted.map(
          (entry) => html`
            <label class="check"><input type="checkbox" .checked=${live(selection.includes(entry.id))} @change=${() => change(entry)}>${entry.label}</label>`,
        )}
      </div>`
  }

  function drawSecondary(now: EdgeShortcutsState): TemplateResult | typeof nothing {
    const { view, secondarySide, secondaryWidth, grows } = now
    const content = view === 'reading' ? drawReadingModes(now) : view === 'wallpaper' ? drawWallpaper(now) : undefined
    if (!content) return nothing
    return html`<aside class="panel ${view} ${grows}" style="order: ${secondarySide === 'left' ? -1 : 1}; width: ${secondaryWidth}px">${content}</aside>`
  }

  const drawReadingModes = ({ readingModes, lastReadingMode, busy }: EdgeShortcutsState) => html`
    <header>
      <h2>早午读自习</h2>
      <button aria-label="收起早午读自习菜单" @click=${() => edge.readingMenu(false)}>${icon('close')}</button>
    </header>
    <div class="list">
      ${readingModes.map(
        ({ id, label, icon: name }) => html`
          <button ?disabled=${busy} aria-pressed=${id === lastReadingMode} @click=${() => edge.action(id)}>${icon(name as IconName)}${label}</button>`,
      )}
    </div>
    <p>选择后打开对应课堂。</p>`

  function drawWallpaper({ wallpaper, busy }: EdgeShortcutsState): TemplateResult | undefined {
    if (!wallpaper) return undefined
    const sizes = { teacher: '老师小尺寸（默认）', class: '全班大尺寸' } as const
    const change = ({ id, enabled }: WallpaperModule) =>
      edge.wallpaper(id === 'seats' ? { action: 'set-seats', enabled: !enabled } : { action: enabled ? 'hide' : 'restore', id })
    return html`
      <header><h2>壁纸模块</h2></header>
      <p>临时隐藏，不改变原有设置。</p>
      <div class="list">
        <label class="size">座位表大小
          <select class="input" ?disabled=${busy}
            @change=${({ target }: Event) => edge.wallpaper({ action: 'seat-view-mode', mode: (target as HTMLSelectElement).value as keyof typeof sizes })}>
            ${Object.entries(sizes).map(([mode, label]) => html`<option value=${mode} .selected=${live(mode === wallpaper.seatViewMode)}>${label}</option>`)}
          </select>
        </label>
        ${wallpaper.modules.map((module) => {
          const { id, label, enabled, configured, temporarilyHidden } = module
          const isOff = id !== 'seats' && !configured && !enabled && !temporarilyHidden
          return html`<label class="check"><input type="checkbox" .checked=${live(enabled)} ?disabled=${busy || isOff} @change=${() => change(module)}><span>${label}</span></label>`
        })}
      </div>
      <button class="fold" @click=${() => edge.wallpaper({ action: 'close' })}>收起壁纸模块</button>`
  }

  // The panel stays open as long as a finger is on it.
  const pressed = new Set<number>()
  let reportedAt = 0
  function report(isSoon = false): void {
    if (isSoon && performance.now() - reportedAt < ACTIVITY_EVERY_MS) return
    reportedAt = performance.now()
    edge.activity({ holding: pressed.size > 0 })
  }
  const release = ({ pointerId }: PointerEvent) => {
    if (pressed.delete(pointerId)) report()
  }
  window.addEventListener('pointerdown', ({ pointerId }) => {
    pressed.add(pointerId)
    report()
  })
  window.addEventListener('pointerup', release)
  window.addEventListener('pointercancel', release)
  window.addEventListener('pointermove', () => report(true))
  window.addEventListener('scroll', () => report(true), { capture: true })
  window.addEventListener('blur', () => {
    pressed.clear()
    report()
  })
  window.addEventListener('keydown', ({ key }) => {
    if (key !== 'Escape') return report()
    if (state?.view === 'customizing') edge.customize(false)
    else if (state?.view === 'reading') edge.readingMenu(false)
    else if (state?.view === 'wallpaper') edge.wallpaper({ action: 'close' })
    else edge.collapse()
  })

  // Beside a lower panel one sees what lies behind the window, and can press it. A finger tells of itself only when it
  // presses, so for fingers the window is always there.
  function ignoreMouse(ignore: boolean): void {
    // Said again at each move: once the mouse has left, the window takes it again by itself, and the page is not told.
    if (!ignore && !ignoresMouse) return
    ignoresMouse = ignore
    edge.setIgnoreMouse(ignore)
  }
  window.addEventListener('pointermove', ({ target, pointerType }) => {
    const isBeside = state?.view === 'reading' || state?.view === 'wallpaper'
    if (pointerType === 'mouse') ignoreMouse(isBeside && !(target as Element).closest?.('.panel'))
  })

  return draw
}

function statusOf({ view, busy, pinned, remaining }: EdgeShortcutsState): string {
  if (busy) return '正在打开…'
  if (view === 'customizing') return '选择快捷功能'
  if (view === 'reading') return '选择课堂模式'
  if (view === 'wallpaper') return '壁纸模块'
  if (pinned) return '已固定'
  return remaining === null ? '保持展开' : `${remaining}秒后收起`
}
