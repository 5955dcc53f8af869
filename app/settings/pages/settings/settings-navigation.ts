import type { SettingsPanel } from '../../kit/settings-panel'
import { SettingsCategoryRoutes, type SettingsTab, settingsTabs } from '../../shared/settings-category-routes'

/** Knows which tabs of the settings centre there are, and which one is meant by the name with which others open it. */
export function createSettingsNavigation(panels: readonly Pick<SettingsPanel, 'id' | 'tabs'>[]) {
  const tabs = settingsTabs.filter(({ id }) => panels.some((panel) => panel.tabs.includes(id)))
  const remembered = new Map<string, SettingsTab>()
  let shown = tabs[0]

  return {
    categories: SettingsCategoryRoutes.filter(({ id }) => tabs.some(({ category }) => category === id)),
    tabsOf: (category: string) => tabs.filter((tab) => tab.category === category),
    shown: () => shown,

    /** Shows a tab, and returns its id. Undefined for a tab that is not there. */
    choose(id?: string): SettingsTab | undefined {
      shown = tabs.find((tab) => tab.id === id)
      if (shown) remembered.set(shown.category, shown.id)
      return shown?.id
    },

    /** Finds a tab by the name of its category or panel, perhaps with a group. A category opens where it was left. */
    find(name: string, group?: string): SettingsTab | undefined {
      const named = tabs.filter(
        ({ id, category }) => category === name || panels.some((panel) => panel.id === name && panel.tabs.includes(id)),
      )
      const left = remembered.get(name)
      return (named.find((tab) => tab.group === group) ?? named.find(({ id }) => id === left) ?? named[0])?.id
    },
  }
}
