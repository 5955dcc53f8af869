import type { PictureSize } from '../../desktop/shared/pictures'

/** Where a picture stands on its sheet, and which one it is. */
type Place = PictureSize & { index: number; x: number; y: number }
export type Sheet = PictureSize & { places: Place[] }

/** Models make larger pictures smaller before they look at them, until no index can be read. */
const SIDE = 1200
/** A formula that came as a picture has so small a type that its indices are only a few pixels high. */
const [HIGHEST_FORMULA, FORMULA_SCALE] = [90, 2]
const GAP = 24
/** The room in front of a picture, where its name stands. */
const NAME = { width: 80, height: 36 }

/**
 * Puts the pictures of a question on as few sheets as they can be read on. One that is larger than a sheet has its own, in its own
 * size.
 */
export function arrangeSheets(sizes: readonly PictureSize[]): Sheet[] {
  const sheets: Sheet[] = []
  for (const [index, { width, height }] of sizes.entries()) {
    const room = Math.max(1, (SIDE - NAME.width - 2 * GAP) / width)
    const scale = height <= HIGHEST_FORMULA ? Math.min(FORMULA_SCALE, room) : 1
    const picture = { index, width: Math.round(width * scale), height: Math.round(height * scale) }
    if (sheets.some((sheet) => put(sheet, picture, SIDE))) continue
    const sheet: Sheet = { width: GAP, height: GAP, places: [] }
    sheets.push(sheet)
    put(sheet, picture, Number.POSITIVE_INFINITY)
  }
  return sheets
}

/** Puts a picture behind the last one, or below all others. False where the sheet is full. */
function put(sheet: Sheet, picture: PictureSize & { index: number }, side: number): boolean {
  const last = sheet.places[sheet.places.length - 1]
  const height = Math.max(picture.height, NAME.height)
  const corners = [...(last ? [{ x: last.x + last.width + GAP, y: last.y }] : []), { x: GAP, y: sheet.height }]
  const corner = corners.find(({ x, y }) => x + NAME.width + picture.width + GAP <= side && y + height + GAP <= side)
  if (!corner || sheet.width > side) return false
  const x = corner.x + NAME.width
  sheet.places.push({ ...picture, x, y: corner.y })
  sheet.width = Math.max(sheet.width, x + picture.width + GAP)
  sheet.height = Math.max(sheet.height, corner.y + height + GAP)
  return true
}
