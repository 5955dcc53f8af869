import type { ClassroomMode } from '../../desktop/shared/classroom-modes'

/** What the home page may lead to directly; `area` and `entry` are the navigation's. */
export const SHORTCUTS = [
  { id: 'random', label: '随机点名', area: 'tools', entry: 'seats' },
  { id: 'seats', label: '座位表', area: 'tools', entry: 'seats' },
  { id: 'reading', label: '早读', area: 'classroom', entry: 'reading' },
  { id: 'noon', label: '午读', area: 'classroom', entry: 'noon' },
  { id: 'study', label: '自习', area: 'classroom', entry: 'study' },
  { id: 'exam', label: '考试大屏', area: 'classroom', entry: 'exam' },
  { id: 'homework', label: '收作业', area: 'tools', entry: 'homework' },
  { id: 'attendance', label: '考勤记录', area: 'tools', entry: 'attendance' },
  { id: 'points', label: '学生积分', area: 'tools', entry: 'points' },
  { id: 'schedule', label: '课程表', area: 'tools', entry: 'schedule' },
  { id: 'duty', label: '值日生表', area: 'tools', entry: 'duty' },
  { id: 'contact', label: '联系老师', area: 'contact', entry: 'contact' },
] as const

export type Shortcut = (typeof SHORTCUTS)[number]

type Listed<Id extends Shortcut['id']> = Id
/** All that a class does together can be reached from its home page: a new one belongs into the list. */
export type ModeShortcut = Listed<ClassroomMode>

export const MOST_SHORTCUTS = 6

const DEFAULT = ['random', 'seats', 'reading', 'study']

export const defaultShortcuts = () => chosenShortcuts(DEFAULT)

/** The shortcuts that a stored list of ids names, each once. Anything but a list gives the default ones; an empty list is a choice. */
export function chosenShortcuts(stored: unknown): Shortcut[] {
  const ids = new Set(Array.isArray(stored) ? stored : DEFAULT)
  return [...ids].flatMap((id) => SHORTCUTS.filter((shortcut) => shortcut.id === id)).slice(0, MOST_SHORTCUTS)
}
