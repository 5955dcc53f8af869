/** What a class does together, in the order of all lists. */
export const MODES = ['reading', 'noon', 'study'] as const
export type ClassroomMode = (typeof MODES)[number]

export const MODE_NAMES: Readonly<Record<ClassroomMode, string>> = { reading: '早读', noon: '午读', study: '自习' }

export const readMode = (value: unknown): ClassroomMode | undefined => MODES.find((mode) => mode === value)
