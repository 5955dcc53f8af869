import gathered from 'feature-pages'
import type { ClassDataModule } from '../../desktop/shared/class-data-modules'
import type { FeaturePage, Tool } from './feature-page'

const pages: readonly FeaturePage[] = gathered.flat()

/** The tools of the main window. Whoever opens one names it by its id. */
export const tools: readonly Tool[] = pages.flatMap(({ tool }) => tool ?? [])

/** The page that shows each tool. */
export const toolsMap: Readonly<Record<string, string>> = Object.fromEntries(
  pages.flatMap(({ page, tool }) => (tool ? [[tool.id, page]] : [])),
)

/** The pages that may read all of these. */
export const readersOf = (...modules: ClassDataModule[]): string[] =>
  pages.filter(({ classData = [] }) => modules.every((module) => classData.includes(module))).map(({ page }) => page)
