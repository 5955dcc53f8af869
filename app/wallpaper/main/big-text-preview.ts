import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { firstText } from '../../desktop/shared/read'
import { bigTextDisplayText } from '../../display-settings/shared/big-text'
import { type DynamicDesktopSettings, normalizeSettings } from '../../display-settings/shared/desktop-settings'
import type { WallpaperSurface } from './surface'

const SHOWN_MS = 30_000

type Draft = Pick<DynamicDesktopSettings, 'bigText' | 'layoutMode' | 'customLayout'>

export interface BigTextPreviewNeeds {
  core: Pick<Core, 'clock' | 'platform'>
  connection: Pick<Connection, 'classId' | 'readAuthData'>
  surface: Pick<WallpaperSurface, 'sync' | 'close' | 'refresh' | 'isAttached' | 'isEnabled' | 'on'>
}

/** Shows the big text of the settings on the desktop for half a minute, before anybody has saved it. */
export function createBigTextPreview({ core: { clock, platform }, connection, surface }: BigTextPreviewNeeds) {
  let draft: Draft | null = null
  let cancelEnd = () => {}

  /** Forgets the draft. Whoever calls this brings the wallpaper up to date. */
  function clear(): void {
    cancelEnd()
    draft = null
  }

  async function stop(): Promise<void> {
    if (!draft) return
    clear()
    if (surface.isEnabled()) surface.refresh()
    else await surface.close()
  }

  async function start(edited: unknown): Promise<Outcome<{ expiresAt: number }>> {
    if (platform !== 'win32') return failure('本机桌面预览需要 Windows。')
    if (connection.classId() === null || !firstText(connection.readAuthData(), 'sessionToken', 'token'))
      return failure('请先登录并选择班级。')
    const { bigText, layoutMode, customLayout } = normalizeSettings(edited)
    if (!bigTextDisplayText(bigText)) return failure('请选择预设文字或输入自定义文字。')

    clear()
    const own: Draft = { bigText, layoutMode, customLayout }
    draft = own
    const isShown = surface.isAttached() ? surface.refresh() : await surface.sync()
    if (draft !== own) return failure('桌面预览已结束。')
    if (!isShown) {
      await stop()
      return failure('未能连接到 Windows 桌面，请在运行状态中检查动态壁纸。')
    }
    cancelEnd = clock.after(SHOWN_MS, () => void stop())
    return { success: true, expiresAt: clock.now() + SHOWN_MS }
  }

  surface.on('closing', clear)

  return {
    start,
    stop,
    clear,
    isRunning: () => draft !== null,
    /** The settings with the draft laid over them, as long as it is shown. */
    over: (settings: DynamicDesktopSettings): DynamicDesktopSettings =>
      draft ? { ...settings, ...draft, displayMode: 'always', modules: { ...settings.modules, bigText: true } } : settings,
  }
}
