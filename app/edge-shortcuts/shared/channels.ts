import type { Outcome } from '../../desktop/shared/outcome'
import type { PointerDrag } from '../../desktop/shared/pointer-drag'
import type { WallpaperModule } from '../../wallpaper/shared/channels'
import type { choicesOf, MenuId, ReadingMode, ShortcutId, Side } from './edge-shortcuts-model'

/** What the panel shows. Only one of these at a time. */
export type EdgeView = 'closed' | 'menu' | 'customizing' | 'reading' | 'wallpaper'

/** One entry of a menu or a list. */
export interface EdgeEntry<Id extends string = MenuId | ReadingMode> {
  id: Id
  label: string
  icon: string
  /** For an entry that is on or off. `title` says what the next press does. */
  toggle?: { isOn: boolean; title: string }
}

export type SeatViewMode = 'teacher' | 'class'

/** All that handle and panel draw. */
export interface EdgeShortcutsState {
  view: EdgeView
  /** The screen's edge that the handle is at. */
  side: Side
  /** How much larger than on a screen of 1920 × 1080. */
  scale: number
  secondarySide: Side
  secondaryWidth: number
  menuHeight: number
  grows: 'up' | 'down'
  pinned: boolean
  /** A shortcut is being opened. */
  busy: boolean
  online: boolean
  /** Seconds until the panel closes, out of `autoHideSeconds`; null while it stays open. */
  remaining: number | null
  autoHideSeconds: number
  menu: EdgeEntry<MenuId>[]
  readingModes: EdgeEntry<ReadingMode>[]
  lastReadingMode: ReadingMode | null
  /** The stored list. It also holds what this client cannot open yet. */
  items: ShortcutId[]
  /** What there is to choose from. */
  catalog: EdgeEntry<ShortcutId>[]
  wallpaper: { modules: WallpaperModule[]; seatViewMode: SeatViewMode } | null
  error: string
}

export type WallpaperAct =
  | { action: 'open' }
  | { action: 'close' }
  | { action: 'hide' | 'restore'; id: string }
  | { action: 'set-seats'; enabled: boolean }
  | { action: 'seat-view-mode'; mode: SeatViewMode }

/** All that the page can do outside of itself. What comes of it is told by the next state. */
export interface EdgeShortcutsBridge {
  onState(hear: (state: EdgeShortcutsState) => void): void
  ready(): void
  toggle(): void
  collapse(): void
  /** Takes the handle off the screen, until it is switched on again in the settings. */
  close(): void
  pin(): void
  readingMenu(open: boolean): void
  customize(open: boolean): void
  wallpaper(act: WallpaperAct): void
  saveItems(items: ShortcutId[]): void
  action(id: ShortcutId | ReadingMode | 'classTimer' | 'stopSpeech' | 'settings'): void
  /** Somebody uses the panel; `holding` while a finger is on it. */
  activity(report: { holding: boolean }): void
  drag(drag: PointerDrag): void
  /** Lets the mouse through the window, where that shows nothing. */
  setIgnoreMouse(ignore: boolean): void
}

/** What 设置中心 edits. */
export type EdgeShortcutsSettings = ReturnType<typeof choicesOf> & { catalog: EdgeEntry<ShortcutId>[] }

declare module '../../desktop/shared/channels' {
  interface Requests {
    'edge-shortcuts-settings-get': () => EdgeShortcutsSettings
    /** Only what was edited; the rest stays as it is. */
    'edge-shortcuts-settings-save': (edited: Partial<EdgeShortcutsSettings>) => Outcome
    'edge-shortcuts-settings-disable': () => Outcome
    'edge-shortcuts-reset-position': () => Outcome
    'edge-shortcuts-preview': () => Outcome
  }

  interface Messages {
    'edge-shortcuts-ready': () => void
    'edge-shortcuts-toggle': () => void
    'edge-shortcuts-collapse': () => void
    'edge-shortcuts-close': () => void
    'edge-shortcuts-pin': () => void
    'edge-shortcuts-reading-menu': (open: boolean) => void
    'edge-shortcuts-customize': (open: boolean) => void
    'edge-shortcuts-wallpaper': (act: WallpaperAct) => void
    'edge-shortcuts-save-items': (items: ShortcutId[]) => void
    'edge-shortcuts-action': (id: string) => void
    'edge-shortcuts-activity': (report: { holding: boolean }) => void
    'edge-shortcuts-drag': (drag: PointerDrag) => void
    'edge-shortcuts-ignore-mouse': (ignore: boolean) => void
  }

  interface Pushes {
    'edge-shortcuts-state': (state: EdgeShortcutsState) => void
    /** To the settings, whoever changed them. */
    'edge-shortcuts-settings-updated': (settings: EdgeShortcutsSettings) => void
  }
}
