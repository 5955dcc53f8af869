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

/** Up to four characters stay together, or as many as said. A longer name is parted behind its dot, else in its middle. */
export function nameLines(name: string, together = 4): string[] {
  if (nameWidth(name) <= together + 0.6) return [name]
  const middle = Math.ceil(name.length / 2)
  const joints = [...name.matchAll(/[·•\s]/g)].map(({ index = 0 }) => index + 1).filter((place) => place < name.length)
  const distance = (place: number) => Math.abs(place - middle)
  const joint = joints.reduce((best, place) => (distance(place) < distance(best) ? place : best), joints[0] ?? middle)
  return [name.slice(0, joint), name.slice(joint)]
}
