/** A finger or mouse that moves a window, in pixels of the screen. */
export type PointerDrag = { phase: 'start' | 'move'; screenX: number; screenY: number } | { phase: 'end' | 'cancel' }
