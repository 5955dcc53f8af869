import type { Pictures } from '../../desktop/main/pictures'
import { orThrow, refuse } from '../../desktop/shared/outcome'
import { imageFormat } from '../../desktop/shared/pictures'
import { pictureName } from '../shared/ai-solve'
import { arrangeSheets } from '../shared/picture-sheets'
import type { FetchedPicture } from './school-pictures'

/** How many pictures a model gets with a question. */
const MOST_PICTURES = 4

/**
 * The pictures of a question as data URLs, no more than a model gets. Where a paper's formulas are pictures a question has twenty: they
 * are joined, each under the name by which the question's words call it.
 */
export async function picturesForModel(found: readonly FetchedPicture[], { drawSheet }: Pick<Pictures, 'drawSheet'>): Promise<string[]> {
  if (found.length <= MOST_PICTURES) return found.map(({ url }) => url)
  const sheets = arrangeSheets(found.map(({ bytes }) => orThrow(imageFormat(bytes))))
  if (sheets.length > MOST_PICTURES) refuse('本题配图超过4张，请先核对完整题目')
  const drawn = sheets.map(async ({ places, ...size }) => {
    const pictures = places.flatMap(({ index, ...place }) => {
      const { bytes } = found[index] ?? {}
      return bytes ? [{ ...place, bytes, name: pictureName(index) }] : []
    })
    const sheet = orThrow(await drawSheet({ ...size, pictures }))
    return `data:image/jpeg;base64,${Buffer.from(sheet.bytes).toString('base64')}`
  })
  return Promise.all(drawn)
}
