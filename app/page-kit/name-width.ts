const ruler = document.createElement('canvas').getContext('2d')
const known = new Map<string, number>()

/** How wide a name stands on a seat, in units of its font size. */
export function nameWidth(name: string): number {
  const width = known.get(name) ?? measure(name)
  known.set(name, width)
  return width
}

function measure(name: string): number {
  if (!ruler) return name.length
  ruler.font = `600 100px ${getComputedStyle(document.body).fontFamily}`
  return ruler.measureText(name).width / 100
}

/** Up to four characters stay together, or as many as said. A longer name is parted in its middle, or at a joint close by. */
export function nameLines(name: string, together = 4): string[] {
  if (nameWidth(name) <= together + 0.6) return [name]
  const middle = Math.ceil(name.length / 2)
  const joint = [...name.matchAll(/[·•\s]/g)].map(({ index = 0 }) => index + 1).find((place) => Math.abs(place - middle) <= 1) ?? middle
  return [name.slice(0, joint), name.slice(joint)]
}
