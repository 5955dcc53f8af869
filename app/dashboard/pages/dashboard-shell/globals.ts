declare global {
  interface Window {
    /** Opens the seating plan and calls a pupil at random. */
    triggerSeatRandomCall?: () => void
  }
}

export {}
