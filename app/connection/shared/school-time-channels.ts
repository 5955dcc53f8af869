declare module '../../desktop/shared/channels' {
  interface Requests {
    /** By how many milliseconds this PC's clock is ahead of the school's. */
    'get-clock-ahead': () => number
  }

  interface Pushes {
    /** To every page, whenever somebody sets this PC's clock, or the school tells another time than before. */
    'clock-ahead': (ahead: number) => void
  }
}

export {}
