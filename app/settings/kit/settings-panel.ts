import type { TemplateResult } from 'lit-html'
import type { Outcome } from '../../desktop/shared/outcome'
import type { SettingsTab } from '../shared/settings-category-routes'

/**
 * What a feature adds to the settings centre: one card, with one "保存" and one mark for what is not saved yet, in as many
 * tabs as it needs. `docs/settings-panels.md` tells how.
 */
export interface SettingsPanel<Values extends object = object> {
  /** Other pages open the panel by this name, and one of its tabs by the tab's group. Panels that are opened as one share a name. */
  id: string
  tabs: readonly SettingsTab[]
  /** The card's heading; otherwise it is the tab's. A panel with several tabs may call each of them something else. */
  title?: string | ((tab: SettingsTab) => string)
  note?: string | ((tab: SettingsTab) => string)
  /** Reads what is stored: at each opening, and when another class has logged in. */
  load(): Promise<Values>
  /** Calls `take` with what has changed elsewhere. What is edited here and not saved stays as it is. */
  follow?(take: (changes: Partial<Values>) => void): void
  /** Gets only what was edited, so that nothing older than that can be written. A panel without it has nothing to save. */
  save?(edited: Partial<Values>, form: SettingsForm<Values>): Promise<SaveOutcome<Values>>
  /** What the save button says, which is "保存" without this. An empty text leaves the button out. */
  saveLabel?(tab: SettingsTab): string
  /** What is said after a save, unless `save` answers with a message of its own. */
  saved?: string
  draw(form: SettingsForm<Values>): TemplateResult
  /** Draws more buttons beside the one that saves. */
  drawButtons?(form: SettingsForm<Values>): TemplateResult
}

/** Values that were stored differently from what was entered are named in `stored`. */
export type SaveOutcome<Values> = Outcome<{
  stored?: Partial<Values>
  /** The values are saved, but `message` tells of something that did not come with them. */
  warning?: boolean
}>

/** A panel's card, as its functions see it. Read its members each time and never copy them: they go on changing. */
export interface SettingsForm<Values extends object = object> {
  /** The tab that is shown. */
  readonly tab: SettingsTab
  /** The values as they stand in the form. */
  readonly values: Readonly<Values>
  /** The values as they were last read or saved. */
  readonly stored: Readonly<Values>
  /** While something is under way; whatever could disturb it rests. */
  readonly busy: boolean
  /** Whether the card is in sight and has nothing to save. */
  readonly isSettled: boolean
  /** Changes values in the form. `said` tells people what has happened. */
  edit(changes: Partial<Values>, said?: string): void
  save(): Promise<void>
  /**
   * Does something at once that is no save, such as closing a window, and tells how it went; undefined says nothing. The
   * values are read again after it.
   */
  run(act: () => Promise<Outcome<{ warning?: boolean }> | undefined>): Promise<void>
  /** Goes to another tab, and there to the control with this id. */
  show(tab: SettingsTab, control?: string): void
  /** Draws the card again, for a change in what it shows beside its values. */
  redraw(): void
}
