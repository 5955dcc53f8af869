import type { FloatingWidgetSettings } from './floating-display'

/** A whole mode, or a mere switch that keeps the mode when on. */
type DisplayChoice = boolean | { displayMode: string }

declare module '../../desktop/shared/channels' {
  interface Requests {
    'get-leave-attendance-settings': () => FloatingWidgetSettings
    'get-ai-float-settings': () => FloatingWidgetSettings
    'get-exam-countdown-settings': () => { enabled: boolean }
  }

  interface Messages {
    'save-leave-attendance-setting': (choice: DisplayChoice) => void
    'save-ai-float-setting': (choice: DisplayChoice) => void
    'save-exam-countdown-setting': (enabled: boolean) => void
    /** From the login page it is only staged. */
    'save-course-display-setting': (enabled: boolean) => void
  }

  interface Pushes {
    'leave-attendance-settings-updated': (settings: FloatingWidgetSettings) => void
    'ai-float-settings-updated': (settings: FloatingWidgetSettings) => void
  }
}
