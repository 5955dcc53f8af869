import type { LoginClass, LoginResponse, LoginTeacher, QrCode, QrMode, QrStatus } from './login'

declare module '../../desktop/shared/channels' {
  interface Requests {
    /** Whether this PC keeps a pass phrase for the next login. No page gets it. */
    'has-remembered-pass-phrase': () => boolean
  }

  interface Messages {
    /**
     * Logs in with the pass phrase that was typed, or with the one that this PC keeps. With `remember`, the PC keeps the typed one,
     * once the school has accepted it. Answered on `login-response`.
     */
    login: (login: { token: string; remember: boolean } | { remembered: true }) => void
    /** Answered on `qrcode-generated`; ends every earlier login attempt. */
    'generate-qrcode': (wanted: { mode: QrMode }) => void
    /** Asks how far the scan of the code with this state has come; answered on `qrcode-status`. */
    'check-qrcode-status': (state: string) => void
    /** Logs in to one of the classes that `qrcode-status` offered. Success closes the login window. */
    'select-class': (choice: { classInfo: LoginClass; teacherInfo?: LoginTeacher }) => void
    /** Choices of the login page that the login applies. */
    'set-login-wallpaper-preference': (enabled: boolean) => void
    'set-login-course-display-preference': (enabled: boolean) => void
    /** Keeps the pass phrase for the next login; an empty one forgets it. */
    'remember-pass-phrase': (passPhrase: string) => void
    /** Logs the class out, after a teacher's approval where the school wants one. */
    logout: () => void
    /** The same from the course card; the floating widgets go too. */
    'logout-account': () => void
  }

  interface Pushes {
    'login-response': (response: LoginResponse) => void
    'qrcode-generated': (code: QrCode) => void
    'qrcode-status': (status: QrStatus) => void
  }
}
