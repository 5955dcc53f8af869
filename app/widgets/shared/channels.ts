import type { Outcome } from '../../desktop/shared/outcome'
import type { ClassTodoItem } from './class-todo'
import type { ExamCountdownSettings } from './countdown-settings-model'
import type { FloatingWidgetSettings } from './floating-display'

/** A whole mode, or a mere switch that keeps the mode when on. */
type DisplayChoice = boolean | { displayMode?: string }

declare module '../../desktop/shared/channels' {
  interface Requests {
    'get-leave-attendance-settings': () => FloatingWidgetSettings
    'get-ai-float-settings': () => FloatingWidgetSettings
    'save-leave-attendance-setting': (choice: DisplayChoice) => Outcome
    'save-ai-float-setting': (choice: DisplayChoice) => Outcome
    'get-exam-countdown-settings': () => ExamCountdownSettings
    /** Only what was edited; the rest stays as it is. */
    'save-exam-countdown-settings': (edited: Partial<ExamCountdownSettings>) => Outcome<{ data: ExamCountdownSettings }>
    /** Off the desktop, and not back by itself. */
    'disable-exam-countdown-floating': () => Outcome
    /** Closes a widget at once and for good: the course card, the leave board or the AI icon. */
    'disable-settings-floating-window': (widget: 'courses' | 'leave' | 'ai') => Outcome
    /** The class has read this to-do, as its teacher asked. */
    'class-todo-feedback': (id: string) => Outcome
  }

  interface Messages {
    'save-exam-countdown-setting': (enabled: boolean) => void
    /** The small board, also while it is switched off. */
    'open-exam-countdown': () => void
    'close-exam-countdown-window': () => void
    'open-exam-countdown-fullscreen': () => void
    'close-exam-countdown-fullscreen': () => void
    /** Takes a to-do off this screen, and ends its speech; all of them where it has no id. */
    'dismiss-class-todo-item': (id: string) => void
    'refresh-class-todos': () => void
    /** From the login page it is only staged. */
    'save-course-display-setting': (enabled: boolean) => void
    'close-course-display': () => void
    /** Shown at once, even where it is switched off. */
    'open-leave-attendance-floating': () => void
    'close-leave-attendance-window': () => void
    'open-ai-floating-icon': () => void
    /** Switches it off. */
    'close-ai-floating-icon': () => void

    // A floating widget's page and its own window.
    /** By so many pixels of the screen. */
    'move-floating-window': (by: { deltaX: number; deltaY: number }) => void
    /** Moving or resizing by hand has ended: the window comes wholly onto the screen and is found there the next time. */
    'save-floating-window-position': () => void
    'resize-window': (size: { width: number; height: number }) => void
  }

  interface Pushes {
    /** To the window that shows them. */
    'class-todo-items': (items: readonly ClassTodoItem[]) => void
    /** To every page, whoever changed them. */
    'exam-countdown-settings-updated': (settings: ExamCountdownSettings) => void
    /** The main window is up, and the leave board folds; or it is away again. */
    'leave-board-aside': (aside: boolean) => void
    'leave-attendance-settings-updated': (settings: FloatingWidgetSettings) => void
    'ai-float-settings-updated': (settings: FloatingWidgetSettings) => void
  }
}
