import type { Broadcast } from '../../broadcast/main'
import type { ClassData } from '../../class-data/main'
import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import type { MainWindowControl } from '../../desktop/main/main-window'
import type { ClientStart } from '../../desktop/main/process'
import type { Widgets } from '../../widgets/main'
import { displaySettingsFields } from '../shared/display-settings'
import type { DisplaySettings } from './display-settings'
import { createDynamicDesktopDataService, type WallpaperShares } from './dynamic-desktop-data'
import { createWallpaperSurface } from './surface'
import { createStaticWallpaper } from './windows-static-wallpaper'

export { createDisplaySettings, type DisplaySettings } from './display-settings'

export interface WallpaperNeeds {
  start: ClientStart
  broadcast: Pick<Broadcast, 'deliverTo'>
  mainWindow: MainWindowControl
  connection: Connection
  classData: ClassData
  displaySettings: DisplaySettings
  widgets: Pick<Widgets, 'examCountdown'>
}

/** The class's day behind the desktop icons, and what the class chose to see on its screen. */
export function createWallpaper(
  core: Core,
  { start, broadcast, connection, classData, displaySettings, mainWindow, widgets }: WallpaperNeeds,
) {
  const { channels, senders, announcer } = core
  const isWallpaper = senders.page('dynamic-desktop')
  let shares: WallpaperShares = { countdown: () => widgets.examCountdown.now() ?? null }
  let isOnline = false
  const surface = createWallpaperSurface(core, { start, connection, mainWindow, displaySettings, isPreviewing: () => false })
  createStaticWallpaper(core, { connection, broadcast, displaySettings, surface })

  /** Something that the wallpaper shows has changed. */
  const refresh = () => announcer.pushToPages(isWallpaper, 'dynamic-desktop-refresh')

  const data = createDynamicDesktopDataService({
    ...core,
    connection,
    classData,
    getSettings: displaySettings.getWelcomeQuoteSettingsSync,
    shares: () => shares,
    getHeaderNotifications: () => ({ counts: {} }),
    getWallpaperRevision: () => String(surface.backgroundRevision()),
    isSyncConnected: () => isOnline,
  })
  channels.answer('get-dynamic-desktop-data', isWallpaper, data.snapshot, 'Unsupported desktop surface')

  channels.answer('get-dynamic-desktop-background', surface.sender, surface.readBackground, 'Unsupported wallpaper reader')

  classData.on('changed', refresh)
  classData.on('newDay', refresh)
  widgets.examCountdown.on('changed', refresh)
  displaySettings.on('changed', refresh)
  connection.onGateway('status', (status) => {
    isOnline = status.authenticated
    announcer.pushToPages(isWallpaper, 'realtime-gateway-status', status)
    refresh()
  })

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

  return {
    /** Lets the wallpaper show what belongs to a feature. The feature calls `refresh` when that has changed. */
    show(share: WallpaperShares) {
      shares = { ...shares, ...share }
      refresh()
    },
    refresh,
  }
}

export type Wallpaper = ReturnType<typeof createWallpaper>
