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
