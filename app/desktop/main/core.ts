import type { Channels } from './channels'
import type { Clock } from './clock'
import type { OpenPage } from './feature-window'
import type { Layers } from './layers'
import type { LetMouseThrough } from './mouse-through'
import type { Pictures } from './pictures'
import type { ProtectedText } from './protected-text'
import type { Announcer } from './pushes'
import type { QuickActions } from './quick-actions'
import type { QuitSequence } from './quit'
import type { RendererPacks } from './renderer-pack'
import type { RunCommand } from './run-command'
import type { RuntimeIdentity } from './runtime-identity'
import type { Senders } from './senders'
import type { Settings } from './settings'
import type { Stage } from './stage'
import type { Supervision } from './supervision'
import type { TeachingMode } from './teaching-mode'
import type { WindowPlacement } from './window-bounds'

/** What every feature of the main process may stand on. */
export interface Core {
  clock: Clock
  settings: Settings
  channels: Channels
  senders: Senders
  announcer: Announcer
  openPage: OpenPage
  /** Settles when what people see at a start is there, or does not come: until then, whatever can wait does. */
  firstPages: Promise<void>
  pictures: Pictures
  /** Places content windows on the display where they are looked at. */
  placement: WindowPlacement
  letMouseThrough: LetMouseThrough
  /** The file of a page (`banner.html`): from the active page pack, else as installed. */
  rendererPackFile: (name: string) => string
  rendererPacks: RendererPacks
  protectedText: ProtectedText
  runCommand: RunCommand
  /** Where the client keeps its own files. */
  userData: string
  /** The installed program: `renderer`, `preload` and `assets` lie in it. */
  appFolder: string
  platform: NodeJS.Platform
  /** Whether this is an installed client, not a build in the project. */
  isPackaged: boolean
  version: string
  displayName: string
  windowTitles: RuntimeIdentity['windowTitles']
  debug: boolean
  /** True from the first moment of quitting: no new work starts then. */
  isQuiting: () => boolean

  // Where features join instead of being listed.
  quit: QuitSequence
  quickActions: QuickActions
  stage: Stage
  layers: Layers
  teachingMode: TeachingMode
  supervision: Supervision
}
