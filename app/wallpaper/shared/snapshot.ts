import type { ModuleId } from '../../display-settings/shared/desktop-modules'
import type { DynamicDesktopSettings } from '../../display-settings/shared/desktop-settings'
import type { ModuleState } from './desktop-layout'
import type { WallpaperData } from './wallpaper-data'

/** All that the wallpaper shows, at one moment. Without a login only `preferences`, `date` and perhaps a countdown are in it. */
export type DynamicDesktopSnapshot = {
  authenticated: boolean
  preferences: DynamicDesktopSettings
  /** `2026-09-01`. */
  date: string
  data: Partial<WallpaperData>
  classId?: string
  schoolName?: string
  className?: string
  moduleStates?: Partial<Record<ModuleId, ModuleState>>
  /** When this changes, the picture behind the cards has to be read again. */
  backgroundRevision?: string
  /** The class data that is out of date or was never there. */
  unavailable?: string[]
  cachedAt?: number
}

/** What Windows itself shows on the desktop. */
export type DesktopBackground = {
  /** As a data URL. */
  image: string | null
  color?: string
  /** 0 centred, 1 tiled, 2 stretched, 3 fitted, 4 filled, 5 across all screens. */
  position?: number
  monitorId?: string
}
