/** How far the files of a teacher have come, as the main window shows it. */
export interface ReceivingStatus {
  title: string
  message: string
  /** In percent. */
  progress: number
  /** The transfer has ended, well or not. */
  terminal: boolean
}
