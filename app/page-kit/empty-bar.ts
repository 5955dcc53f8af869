/**
 * Lets a bar shrink to nothing in the given time. A style sheet will not do: a system without animations would show the
 * bar empty from the start.
 */
export function emptyBar(bar: Element | null | undefined, milliseconds: number): void {
  for (const animation of bar?.getAnimations() ?? []) animation.cancel()
  // Ten small steps a second look the same, and cost a weak PC a fraction.
  const easing = `steps(${Math.max(1, Math.ceil(milliseconds / 100))})`
  bar?.animate({ transform: ['none', 'scaleX(0)'] }, { duration: milliseconds, fill: 'forwards', easing })
}
