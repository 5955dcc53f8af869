import type { ClassDataModule } from '../../desktop/shared/class-data-modules'

/**
 * What others have to know of a page. A feature tells it in `shared/pages.ts`, all its pages in a list; the navigation,
 * the shortcuts and the class's data go by that.
 */
export interface FeaturePage {
  /** As its folder is called. */
  page: string
  /** What it may read of the class's data, with `classToolData`. */
  classData?: readonly ClassDataModule[]
  /** Only for a tool of the main window. */
  tool?: Tool
}

export interface Tool {
  /** The name by which others open the tool. */
  id: string
  /** Where the navigation leads to it. The first entry shows it as a whole. */
  entries: readonly [ToolPlace, ...ToolPlace[]]
  /** Lets one touch open it from outside the main window. The id is the tool's and the label that of its first entry, unless given. */
  quickAction?: { id?: string; label?: string; icon: string }
}

export type AreaId = 'overview' | 'receive' | 'recurring' | 'classroom' | 'tools' | 'contact' | 'settings'

/** An entry of the navigation. */
export interface ToolPlace extends ToolOpening {
  area: AreaId
  /** Entries with lower numbers come first. */
  place: number
  label: string
  /** The tool's id, unless given. */
  id?: string
}

/** What the tool's page opens first. */
export interface ToolOpening {
  /** A tab of the inbox. */
  broadcastTab?: string
  /** What the classroom launcher shows, or which tab of the attendance tool. */
  mode?: string
  /** A category of the settings, and a group within it. */
  category?: string
  group?: string
}
