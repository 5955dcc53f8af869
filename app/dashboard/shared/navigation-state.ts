import { type NavigationArea, type ToolEntry, V3NavigationConfig } from './navigation-config'

export type Place = { area: NavigationArea; entry: ToolEntry }

/** Where the main window is. Each area remembers the entry that was last chosen in it. */
export function createNavigationState(areas = V3NavigationConfig) {
  const remembered = new Map<string, string>()
  let place: Place | undefined

  function enter(next: Place): Place {
    remembered.set(next.area.id, next.entry.id)
    place = next
    return next
  }

  return {
    place: () => place,

    /** Finds an entry of an area. Undefined for an unknown area; an unknown entry gives the area's first one. */
    find(areaId: string, entryId?: string) {
      const area = areas.find(({ id }) => id === areaId)
      const wanted = entryId ?? remembered.get(areaId)
      return area && { area, entry: area.items.find(({ id }) => id === wanted) ?? area.items[0] }
    },

    enter,

    /** Goes to the entry that shows a tool as a whole. A tool that no entry shows leaves everything as it is. */
    enterTool(tool: string): Place | undefined {
      for (const area of areas) {
        const entry = area.items.find((item): item is ToolEntry => 'tool' in item && item.tool === tool && !item.category)
        if (entry) return enter({ area, entry })
      }
      return undefined
    },
  }
}
