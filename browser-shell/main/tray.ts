/*
 * Keeps the tray icons and their menus, and sends the screen a full picture of an icon at each
 * change instead of the single change. Tray's setters alter the state under `look` and then call
 * `draw`, which flattens the menu into plain entries without handlers. What the user does comes
 * back as a tray's id, for a menu with a path of indexes, and is looked up in `trays`. A `hello`
 * from the screen has every tray drawn again.
 */
import type * as Electron from 'electron'
import type { MenuEntry, TrayEvent, TrayLook } from '../wire'
import { readIcon } from './images'
import { gone, type Offered, refuseUnknown, ShellObject } from './offered'
import { afterReady } from './ready'
import { link } from './screen-link'

export class MenuItem {
  label: string
  type: NonNullable<Electron.MenuItemConstructorOptions['type']>
  enabled: boolean
  checked: boolean
  visible: boolean
  submenu: Menu | undefined
  click: () => void
  constructor(options: Electron.MenuItemConstructorOptions) {
    const { label = '', submenu, enabled = true, checked = false, visible = true, click } = options
    this.label = label
    this.type = options.type ?? (submenu ? 'submenu' : 'normal')
    this.enabled = enabled
    this.checked = checked
    this.visible = visible
    this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : (submenu as Menu | undefined)
    this.click = () => {
      // The box flips before the handler runs, so the handler already reads the new `checked`.
      if (this.type === 'checkbox') this.checked = !this.checked
      click?.(this as unknown as Electron.MenuItem, undefined, {} as Electron.KeyboardEvent)
    }
  }
}

export class Menu {
  readonly items: MenuItem[] = []
  static buildFromTemplate(template: Electron.MenuItemConstructorOptions[]): Menu {
    const menu = new Menu()
    menu.items.push(...template.map((options) => new MenuItem(options)))
    return refuseUnknown('Menu', menu)
  }
  /** No window here has a menu bar. */
  static setApplicationMenu(_menu: Electron.Menu | null) {}
}

const trays = new Map<number, Tray>()
let nextId = 1
const look = Symbol('look')

export class Tray extends ShellObject implements Offered<Tray, Electron.Tray> {
  [look]: { id: number; icon: string; tooltip: string; menu: Menu | null }
  constructor(icon: string) {
    afterReady('Cannot create Tray before app is ready')
    super('Tray', ['click', 'double-click', 'right-click'])
    this[look] = { id: nextId++, icon: readIcon(icon), tooltip: '', menu: null }
    trays.set(this[look].id, this)
    draw(this)
  }
  isDestroyed() {
    return this[gone]
  }
  setToolTip(tooltip: string) {
    this[look].tooltip = tooltip
    draw(this)
  }
  setContextMenu(menu: Electron.Menu | null) {
    this[look].menu = menu as unknown as Menu | null
    draw(this)
  }
  displayBalloon({ title, content }: Electron.DisplayBalloonOptions) {
    // A balloon is not part of `look`, so a later `hello` does not show it again.
    link.tell('balloon', title, content)
  }
  destroy() {
    trays.delete(this[look].id)
    link.tell('trayGone', this[look].id)
    this[gone] = true
  }
}

function draw(tray: Tray) {
  link.tell('tray', trayLook(tray))
}

function trayLook(tray: Tray): TrayLook {
  const { id, icon, tooltip, menu } = tray[look]
  return { id, icon, tooltip, menu: menu && entriesOf(menu) }
}

/**
 * The index counts hidden items too, although they yield no entry, so a path still fits
 * `menu.items`. With a hidden item first and a submenu second, the submenu's first item gets [1,
 * 0].
 */
function entriesOf(menu: Menu, above: number[] = []): MenuEntry[] {
  return menu.items.flatMap(({ label, type, enabled, checked, visible, submenu }, index) => {
    const path = [...above, index]
    return visible ? [{ path, kind: type, label, enabled, checked, entries: submenu ? entriesOf(submenu, path) : [] }] : []
  })
}

/** What hangs in the tray now. */
export const trayLooks = () => [...trays.values()].map(trayLook)

export function trayEvent(id: number, event: TrayEvent) {
  trays.get(id)?.emit(event, {}, { x: 0, y: 0, width: 0, height: 0 })
}

export function chooseInTray(id: number, path: number[]) {
  const tray = trays.get(id)
  let items = tray?.[look].menu?.items
  // All but the last index lead down through submenus: [1, 0] opens item 1 and then picks item 0.
  // A path that no longer fits, or an empty one, ends in undefined and clicks nothing.
  for (const index of path.slice(0, -1)) items = items?.[index]?.submenu?.items
  const chosen = items?.[path[path.length - 1] ?? -1]
  if (chosen?.enabled) chosen.click()
  // The click may have ticked a box or changed the menu, so the tray is drawn again, unless the
  // handler destroyed it.
  if (tray && !tray[gone]) draw(tray)
}

link.hear('hello', () => {
  for (const tray of trays.values()) draw(tray)
})
link.hear('trayEvent', trayEvent)
link.hear('trayMenu', chooseInTray)
