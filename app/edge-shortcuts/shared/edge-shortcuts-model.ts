import { type ClassroomMode, MODES } from '../../desktop/shared/classroom-modes'
import { fields, list, word } from '../../desktop/shared/read'

/**
 * What a class can have at the screen's edge, in the order of the lists to choose from. Each is a quick action that a
 * feature offers by this name; it is drawn as soon as one does. The reading modes stand behind one shortcut.
 */
export const catalog = [
  'readingGroup',
  'attendance',
  'random',
  'countdown',
  'home',
  'ai',
  'courses',
  'seats',
  'wallpaper',
  'broadcast',
  'wirelessQuiz',
  'paperGrading',
  'homework',
  'attendanceRecords',
  'violations',
  'points',
  'dailyQuestion',
  'dataCollection',
  'duty',
  'cadres',
  'exam',
  'contact',
  'voiceCall',
] as const
export const readingModes = MODES
/** Always in the menu, and never in the stored list. */
export const fixedTools = ['classTimer', 'wallpaperModules'] as const
/** Above all others, and only while there is something to stop. */
export const stopSpeech = 'stopSpeech'

export type ShortcutId = (typeof catalog)[number]
export type ReadingMode = ClassroomMode
export type MenuId = ShortcutId | (typeof fixedTools)[number] | typeof stopSpeech
export type Side = 'left' | 'right'
export type Point = { x: number; y: number }

/** What this PC keeps of the handle at the screen's edge. */
export interface EdgeShortcutsConfig {
  version: 4
  /** Says that quiz and grading were added to the list, which is done once: whoever removes them does not get them again. */
  practiceShortcutsVersion: 1
  /** The order that earlier versions use. It is kept, since one of them may be installed again. */
  menuOrder?: MenuId[]
  enabled: boolean
  /** After how many seconds without any activity the panel closes; 0 keeps it open. */
  autoHideSeconds: 0 | 10 | 15 | 30
  /** Whether the handle is away while a teacher's own program fills the screen. */
  hideDuringTeaching: boolean
  dockSide: Side
  items: ShortcutId[]
  /** Where the handle was dragged to. */
  position: Point | null
}

export const defaults: readonly ShortcutId[] = [
  'readingGroup',
  'attendance',
  'random',
  'wirelessQuiz',
  'paperGrading',
  'homework',
  'voiceCall',
  'home',
]
/** The list that every PC had before version 2, and nobody has chosen. */
const LEGACY_DEFAULTS = 'reading,noon,study,attendance,random,countdown,home'

/** The menu of a stored list. */
export function menuItems(items: readonly ShortcutId[]): MenuId[] {
  const place = items.includes('voiceCall') ? items.indexOf('voiceCall') + 1 : items.indexOf('home')
  const at = place < 0 ? items.length : place
  return [...items.slice(0, at), ...fixedTools, ...items.slice(at)]
}

/** The record, whatever is stored: nothing, nonsense, or what any earlier version has written. */
export function normalize(input: unknown): EdgeShortcutsConfig {
  const { version, practiceShortcutsVersion, menuOrder, enabled, autoHideSeconds, hideDuringTeaching, dockSide, items, position } =
    fields(input)
  let chosen = Array.isArray(items) ? known(items, [...catalog, ...readingModes, ...fixedTools]) : [...defaults]
  if (![2, 3, 4].includes(version as number) && chosen.join() === LEGACY_DEFAULTS) chosen = [...defaults]
  // Earlier versions put the countdown there by themselves; later on it is somebody's choice.
  if (version !== 3 && version !== 4) chosen = chosen.map((id) => (id === 'countdown' ? 'homework' : id))
  const grouped = chosen.map((id) => (readingModes.some((mode) => mode === id) ? 'readingGroup' : id))
  const shortcuts = known(grouped, catalog)
  const all = practiceShortcutsVersion === 1 ? shortcuts : withPractice(shortcuts)
  return {
    version: 4,
    practiceShortcutsVersion: 1,
    ...(Array.isArray(menuOrder) && { menuOrder: known(menuOrder, [...catalog, ...fixedTools]) }),
    enabled: enabled !== false,
    autoHideSeconds: ([0, 10, 15, 30] as const).find((seconds) => seconds === autoHideSeconds) ?? 15,
    hideDuringTeaching: version === 4 && hideDuringTeaching === true,
    dockSide: word(dockSide, 'right', 'left'),
    items: all.length ? all : [...defaults],
    position: storedPoint(position),
  }
}

/** What people choose in 设置中心. */
export const choicesOf = ({ enabled, dockSide, autoHideSeconds, hideDuringTeaching, items }: EdgeShortcutsConfig) => ({
  enabled,
  dockSide,
  autoHideSeconds,
  hideDuringTeaching,
  items,
})

/** The values that are one of these ids, each once. */
const known = <Id extends string>(values: unknown, ids: readonly Id[]): Id[] =>
  [...new Set(list(values))].flatMap((value) => ids.filter((id) => id === value))

function withPractice(items: readonly ShortcutId[]): ShortcutId[] {
  const missing = (['wirelessQuiz', 'paperGrading'] as const).filter((id) => !items.includes(id))
  const at = items.includes('homework') ? items.indexOf('homework') : 3
  return [...items.slice(0, at), ...missing, ...items.slice(at)]
}

function storedPoint(position: unknown): Point | null {
  const { x, y } = fields(position)
  return Number.isFinite(x) && Number.isFinite(y) ? { x: Math.round(x as number), y: Math.round(y as number) } : null
}
