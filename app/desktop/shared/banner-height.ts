import { messageScale } from './screen-scale'

/** How much of the screen's upper edge a banner takes. */
export const bannerHeight = (screen: { width: number; height: number }) => Math.round(150 * messageScale(screen))
