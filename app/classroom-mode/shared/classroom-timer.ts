/** A countdown as its page shows it. */
export interface ClassroomTimerState {
  status: 'ready' | 'running' | 'paused' | 'finished'
  totalMs: number
  remainingMs: number
  /** To choose a time, small at the screen's corner, or before the whole class. */
  mode: 'setup' | 'compact' | 'full'
}

export type ClassroomTimerAction =
  | { action: 'start'; seconds: number; compact?: boolean }
  | { action: 'add'; seconds: number }
  | { action: 'fullscreen'; enabled: boolean }
  | { action: 'pause' | 'resume' | 'restart' | 'settings' | 'close' }
