import type { ViewportMode } from '../../shared/tool-messages'

/** How much room the main window has, for tools that arrange themselves by it. */
export const viewportMode = ({ innerWidth: width, innerHeight: height }: { innerWidth: number; innerHeight: number }): ViewportMode => ({
  compact: width <= 1460 || height <= 860,
  dense: width <= 1280 || height <= 780,
  width,
  height,
})
