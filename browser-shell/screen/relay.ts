import type { WindowLook } from '../wire'

// What the screen page offers the boot script in each page's frame. Both have the same origin and call each other directly;
// messages go through a port, which copies them.

export interface Point {
  x: number
  y: number
}

/** A page in a frame of a window. */
export interface Entered {
  port: MessagePort
  /** The window's own page, not a frame inside it. */
  isPage: boolean
  /** The preload script's text; empty where there is none. */
  preload: string
  look(): WindowLook
  /** Call before another page comes: what this one still says belongs to its own address. */
  leave(): void
  activate(): void
  close(): void
  titled(title: string): void
  /** Answers whether the page may handle it. */
  key(input: object): boolean
  console(level: number, text: string, line: number, source: string): void
  /** Answers whether the browser may go there by itself; else the main process was asked. */
  navigate(address: string): boolean
  open(address: string, name: string, features: string): Window | null
  fullScreen(on: boolean): void
  /** Begins to drag the window by its page. */
  drag(at: Point): void
  toggleMaximized(): void
  /** Where the page's corner is on the classroom's screen. */
  corner(): Point
}

export interface Relay {
  enter(frame: Window): Entered | null
  /** Tells that the pointer has moved, and where it is on the classroom's screen. */
  pointerAt(at: Point, buttons: number): void
  /** How far the browser's own screen coordinates are from those of the classroom's screen. */
  offset: Point | null
  /** By how many milliseconds the PC's clock is ahead of the browser's. */
  clockAhead: number
  display(): { width: number; height: number; availWidth: number; availHeight: number }
}

export type FromFrame =
  | { kind: 'ask'; call: number; channel: string; args: unknown[] }
  | { kind: 'tell'; channel: string; args: unknown[] }
  | { kind: 'ran'; call: number; failure: string | null; value?: unknown }
  | { kind: 'finished' }

export type ToFrame =
  | { kind: 'push'; channel: string; args: unknown[] }
  | { kind: 'answer'; call: number; failure: string | null; value: unknown }
  | { kind: 'run'; call: number; code: string; byHand: boolean }
  /** Answered after all that the page has said so far. */
  | { kind: 'finish' }

declare global {
  interface Window {
    classroomScreen?: Relay
  }
}
