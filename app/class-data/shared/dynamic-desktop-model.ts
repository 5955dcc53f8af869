// The view model of the class: what the wallpaper, the welcome page and the tools show of its data.
// Plain functions that take whatever a server or a file gave and never throw on it.

export { chinaDate as dateKey, minutes, recordDate } from '../../desktop/shared/china-time'
export { list, rows, text } from '../../desktop/shared/read'
export * from './big-text'
export * from './custom-layout'
export * from './desktop-modules'
export * from './desktop-settings'
export { type SurfacePalette, surfacePalette } from './surface-palette'
