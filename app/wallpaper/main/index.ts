import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { displaySettingsFields } from '../shared/display-settings'
import type { DisplaySettings } from './display-settings'

export { createDisplaySettings, type DisplaySettings } from './display-settings'

/** The desktop behind the windows, and what the class chose to see on its screen. */
export function createWallpaper(
  { channels, senders }: Core,
  { connection, displaySettings }: { connection: Connection; displaySettings: DisplaySettings },
): void {
  channels.answer('get-welcome-quote-settings', senders.anyPage, displaySettings.getWelcomeQuoteSettingsSync)
  channels.answer('save-welcome-quote-settings', senders.page('settings'), (changes) => {
    try {
      return { success: true, data: displaySettings.persistWelcomeQuoteSettingsSync(displaySettingsFields(changes)) }
    } catch (error) {
      console.error('[display-settings] not saved:', error)
      return { success: false, message: '保存失败，请检查磁盘空间后重试。' }
    }
  })

  connection.onLogin('entered', (_auth, { wallpaper, courseDisplay }) => {
    displaySettings.persistWelcomeQuoteSettingsSync({
      enableCourseDisplay: courseDisplay,
      ...(wallpaper !== null && { welcomeWallpaperMode: wallpaper }),
    })
  })
  connection.onLogin('loggedOut', ({ fromCourseCard }) => {
    if (!fromCourseCard) displaySettings.persistWelcomeQuoteSettingsSync({ enableCourseDisplay: false })
  })
}
