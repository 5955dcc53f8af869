import { between } from '../../desktop/shared/read'
import type { HostArea } from './channels'

/** So little is enough to work in, or all there is with large letters on a small screen. */
const leastOf = ({ width, height }: HostArea) => ({ width: between(width, 1, 480), height: between(height, 1, 320) })

/** The largest part of an area that none of the `covers` lies in; nothing where too little is left to work in. */
export function roomBeside(area: HostArea, covers: readonly HostArea[], least = leastOf(area)): HostArea | null {
  const { x, y, width, height } = area
  const cover = covers.find((one) => one.x < x + width && one.x + one.width > x && one.y < y + height && one.y + one.height > y)
  if (!cover) return width >= least.width && height >= least.height ? area : null
  const parts = [
    { ...area, width: cover.x - x },
    { ...area, height: cover.y - y },
    { ...area, x: cover.x + cover.width, width: x + width - cover.x - cover.width },
    { ...area, y: cover.y + cover.height, height: y + height - cover.y - cover.height },
  ]
  const others = covers.filter((one) => one !== cover)
  const rooms = parts.flatMap((part) => roomBeside(part, others, least) ?? [])
  const sizeOf = (room: HostArea) => room.width * room.height
  return rooms.reduce<HostArea | null>((best, room) => (best && sizeOf(best) >= sizeOf(room) ? best : room), null)
}

/** Finds an area of a page in its window, whose content has the given size; null where `given` is no area. `zoom` is the page's. */
export function areaInWindow(
  given: Partial<Record<keyof HostArea, unknown>>,
  [width, height]: readonly number[],
  zoom: number,
): HostArea | null {
  const { x, y, width: across, height: down } = given
  const numbers = [x, y, across, down].map((number) => (typeof number === 'number' ? Math.round(number * zoom) : Number.NaN))
  if (!numbers.every(Number.isFinite) || !width || !height) return null
  const [left = 0, top = 0, wide = 0, high = 0] = numbers
  const corner = { x: between(left, 0, width - 1) + 0, y: between(top, 0, height - 1) + 0 }
  return { ...corner, width: between(wide, 1, width - corner.x), height: between(high, 1, height - corner.y) }
}
