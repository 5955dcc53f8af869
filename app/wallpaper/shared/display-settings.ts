/** What the classroom's screen shows by itself. Fields that this version does not know are kept. */
export type WelcomeQuoteSettings = {
  /** The main window opens only when somebody asks for it. */
  mainWindowManualExpandOnly: boolean
  /** Always the opposite of `mainWindowManualExpandOnly`. */
  showWelcomeOnStartup: boolean
  /** Class information on a wallpaper behind the desktop icons. */
  welcomeWallpaperMode: boolean
  enableCourseDisplay: boolean
  [field: string]: unknown
}
