import type { ClassDataModule } from '../../desktop/shared/class-data-modules'
import { CARDS, MODULES } from '../../display-settings/shared/desktop-modules'
import type { DynamicDesktopSettings } from '../../display-settings/shared/desktop-settings'

/** The class data from which the wallpaper's modules are made. The seats come by themselves, with the pupils' names. */
export function neededModules({ modules, displayMode }: Pick<DynamicDesktopSettings, 'modules' | 'displayMode'>): ClassDataModule[] {
  const shown = MODULES.filter(({ id }) => modules[id] || id === 'safety').map(({ id }) => CARDS[id])
  const needed = shown.flatMap(({ needs = [], uses = [] }) => [...needs, ...uses])
  return [...new Set([...needed, ...(displayMode === 'break_only' ? (['periods'] as const) : [])])]
}
