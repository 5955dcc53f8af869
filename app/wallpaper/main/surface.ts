import type { Sender } from '../../desktop/main/channels'
import type { WallpaperRuntimeStatus, WallpaperSaved } from '../shared/channels'

/** The window behind the desktop icons, as the rest of the wallpaper knows it. */
export interface WallpaperSurface {
  /** Makes the window match the settings and the login. True once it lies behind the icons. */
  sync(): Promise<boolean>
  /** Resolves when the desktop looks as it did before. */
  close(): Promise<void>
  /** Lets the page read a new snapshot. False when there is no window. */
  refresh(): boolean
  isAttached(): boolean
  /** Whether Windows is there and the class wants it. */
  isEnabled(): boolean
  status(): WallpaperRuntimeStatus
  /** What a save answers about it. */
  saved(): WallpaperSaved
  /** The page of the live window, and no other. */
  sender: Sender
}
