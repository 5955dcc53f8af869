declare module '../../desktop/shared/channels' {
  interface Pushes {
    /** By how many milliseconds the PC's clock was put forward, or back where it is negative. */
    'clock-was-set': (moved: number) => void
  }
}

export {}
