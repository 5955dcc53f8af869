import type { Outcome } from '../../desktop/shared/outcome'
import type { ClassTodoItem } from './class-todo'
import type { ExamCountdownSettings } from './countdown-settings-model'
import type { FloatingWidgetSettings } from './floating-display'

/** A mode, or a switch. Switched on, the widget keeps the mode that was chosen before. */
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
    /** Takes the countdown off the desktop. It does not come back by itself. */
    'disable-exam-countdown-floating': () => Outcome
    /** Closes a widget at once and for good: the course card, the leave board or the AI icon. */
    'disable-settings-floating-window': (widget: 'courses' | 'leave' | 'ai') => Outcome
    /** Tells the teacher who has asked for it that the class has read this to-do. */
    'class-todo-feedback': (id: string) => Outcome
  }

  interface Messages {
    'save-exam-countdown-setting': (enabled: boolean) => void
    /** Opens the small board, even if it is switched off. */
    'open-exam-countdown': () => void
    'close-exam-countdown-window': () => void
    'open-exam-countdown-fullscreen': () => void
    'close-exam-countdown-fullscreen': () => void
    /** Takes a to-do off this screen, and ends its speech; all of them where it has no id. */
    'dismiss-class-todo-item': (id: string) => void
    'refresh-class-todos': () => void
    /** From the login page, the choice is stored only once the class has logged in. */
    'save-course-display-setting': (enabled: boolean) => void
    'close-course-display': () => void
    /** Opens the leave board at once, even if it is switched off. */
    'open-leave-attendance-floating': () => void
    'close-leave-attendance-window': () => void
    'open-ai-floating-icon': () => void
    /** Closes the icon, and switches it off. */
    'close-ai-floating-icon': () => void

    // A floating widget's page and its own window.
    /** Moves the window by this number of pixels of the screen. */
    'move-floating-window': (by: { deltaX: number; deltaY: number }) => void
    /** Moving or resizing by hand has ended: the window comes wholly onto the screen and is found there the next time. */
    'save-floating-window-position': () => void
    'resize-window': (size: { width: number; height: number }) => void
  }

  interface Pushes {
    /** The to-dos, for the window that shows them. */
    'class-todo-items': (items: readonly ClassTodoItem[]) => void
    /** Goes to every page, whoever has changed the settings. */
    'exam-countdown-settings-updated': (settings: ExamCountdownSettings) => void
    /** How high a floating widget may be, in pixels, so that it covers none below it; 0 where none stands there. */
    'floating-window-room': (height: number) => void
    /** While the main window is up, the leave board folds to a button of this many pixels; 0 once the window is away again. */
    'leave-board-aside': (size: number) => void
    'leave-attendance-settings-updated': (settings: FloatingWidgetSettings) => void
    'ai-float-settings-updated': (settings: FloatingWidgetSettings) => void
  }
}
