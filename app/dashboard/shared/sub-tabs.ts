import { fields, firstText, list } from '../../desktop/shared/read'

/** The settings' own tabs, which stand at the foot of the main window: its page tells them by `v3-subtabs`, and hears the chosen id by `v3-subtab-chosen`. Told anew at each `dashboard-tool-activated`. */
export type SubTabs = { label: string; tabs: { id: string; label: string; selected: boolean }[] }

export const readSubTabs = (told: unknown): SubTabs => ({
  label: firstText(told, 'label'),
  tabs: list(fields(told).tabs).map((tab) => ({
    id: firstText(tab, 'id'),
    label: firstText(tab, 'label'),
    selected: fields(tab).selected === true,
  })),
})
