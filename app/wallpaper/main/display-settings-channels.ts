import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { failure } from '../../desktop/shared/outcome'
import type { DisplaySettings } from '../../display-settings/main'
import { displaySettingsFields, type WelcomeQuoteSettings } from '../../display-settings/shared/display-settings'
import type { WallpaperSaved } from '../shared/channels'

export interface DisplaySettingsChannelNeeds {
  core: Pick<Core, 'channels' | 'senders'>
  connection: Pick<Connection, 'onLogin'>
  displaySettings: DisplaySettings
  /** Brings the screen in line with what a teacher has saved. */
  applied: (changes: Partial<WelcomeQuoteSettings>) => Promise<{ wallpaper?: WallpaperSaved }>
}

/** Lets 设置中心, the login and the logout change the display settings. */
export function displaySettingsChannels({ core, connection, displaySettings, applied }: DisplaySettingsChannelNeeds): void {
  const { channels, senders } = core

  function save(changes: Partial<WelcomeQuoteSettings>): WelcomeQuoteSettings | undefined {
    try {
      return displaySettings.persistWelcomeQuoteSettingsSync(changes)
    } catch (error) {
      console.error('[display-settings] not saved:', error)
      return undefined
    }
  }

  channels.answer('get-welcome-quote-settings', senders.anyPage, displaySettings.getWelcomeQuoteSettingsSync)
  channels.answer('save-welcome-quote-settings', senders.page('settings'), async (edited) => {
    const changes = displaySettingsFields(edited)
    const data = save(changes)
    return data ? { success: true, data, ...(await applied(changes)) } : failure('保存失败，请检查磁盘空间后重试。')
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
