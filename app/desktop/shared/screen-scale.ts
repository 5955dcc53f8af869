/** How much larger everything is drawn on a large screen without scaling of its own, which is looked at from the same distance. */
export const screenScale = ({ width, height }: { width: number; height: number }) => Math.max(1, Math.min(width / 1920, height / 1080))
