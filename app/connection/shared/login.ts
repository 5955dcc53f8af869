import type { Failure } from '../../desktop/shared/outcome'
/** Which program on the teacher's phone reads the QR code. */
export type QrMode = 'wechat' | 'app'

export type LoginResponse = { success: true } | Failure

export type QrCode = { success: true; qrCodeUrl: string; state: string; mode: QrMode; expires_in?: number } | Failure

/** A class that a scanning teacher may log in to. Its credentials stay in the main process. */
export type LoginClass = { id: string | number; name: string; grade: string }

/** Who scanned. `teacherAvatar` is an absolute address or empty. */
export type LoginTeacher = { teacherName: string; teacherAvatar: string }

/**
 * How far a scan has come. The server's own states are passed on as they are: `scanned`, `success`, `confirmed`,
 * `expired`, `cancelled` and others that change nothing. `error` and `select_class` are also the client's.
 */
export type QrStatus =
  | { status: 'select_class'; message: string; classes: LoginClass[]; teacherInfo: LoginTeacher }
  | { status: string; message?: string; classes?: undefined }

/** What the login page lets the class choose for after the login. */
export type LoginChoices = {
  /** Null when the page did not say. */
  wallpaper: boolean | null
  courseDisplay: boolean
}
