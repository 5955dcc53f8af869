// The view model of the class: what the wallpaper, the welcome page and the tools show of its data.
// Plain functions of plain data. They take rows as a server or a file gave them and never throw on what is wrong in them.

export * from '../../class-data/shared/courses'
export * from '../../class-data/shared/homework'
export { birthdays, praise } from '../../class-data/shared/students'
export { chinaDate as dateKey, minutes, recordDate } from '../../desktop/shared/china-time'
export { list, rows, text } from '../../desktop/shared/read'
export * from './attendance-groups'
export * from './big-text'
export * from './custom-layout'
export * from './desktop-layout'
export * from './desktop-modules'
export * from './desktop-settings'
export * from './notice-choice'
export { type SurfacePalette, surfacePalette } from './surface-palette'
