import { switchSetting } from './setting'

// What stands on the desktop while the main window is away. A new PC begins with a quiet one.
export const courseDisplayEnabled = switchSetting('enableCourseDisplay', false)
export const aiFloatEnabled = switchSetting('enableAiFloat', false)
export const examCountdownEnabled = switchSetting('enableExamCountdown', false)
export const leaveAttendanceEnabled = switchSetting('enableLeaveAttendance', false)
/** An entry of earlier versions. */
export const floatingIconEnabled = switchSetting('enableFloatingIcon', false)
export const wallpaperModeEnabled = switchSetting('welcomeWallpaperModeEnabled', true)

/** Written down at the first start: earlier versions take what is missing for switched on. */
export const FIRST_RUN_SETTINGS = [
  courseDisplayEnabled,
  aiFloatEnabled,
  examCountdownEnabled,
  leaveAttendanceEnabled,
  floatingIconEnabled,
  wallpaperModeEnabled,
]

/** Whether teachers who watch the classroom also hear it. */
export const watchClassroomAudioEnabled = switchSetting('v2.watchClassroomAudioEnabled', true)
/** Whether the handle at the screen's edge is in use. */
export const edgeShortcutsEnabled = switchSetting('edgeShortcuts.enabled', true)
