import type { Pictures } from '../../desktop/main/pictures'
import { orThrow } from '../../desktop/shared/outcome'
import { imageFormat } from '../../desktop/shared/pictures'
import { pictureName } from '../shared/ai-solve'
import { arrangeSheets } from '../shared/picture-sheets'

/** How many pictures a model gets with a question. */
const MOST_PICTURES = 4
const JPEG_QUALITY = 0.88
/** All pictures of a question together have no more pixels where pupils' work is graded, which takes 3 MB: teachers send photos. */
const MOST_PIXELS = 6_000_000

const bytesOf = (url: string) => Buffer.from(url.slice(url.indexOf(',') + 1), 'base64')
const jpegUrl = (bytes: Uint8Array) => `data:image/jpeg;base64,${Buffer.from(bytes).toString('base64')}`

/**
 * The pictures of a question as a model gets them, all as data URLs; undefined where they are too many. Where a paper's formulas are
 * pictures a question has twenty: they are joined, each with the name by which the question's words call it.
 */
export async function picturesForModel(
  given: readonly string[],
  { drawSheet }: Pick<Pictures, 'drawSheet'>,
): Promise<readonly string[] | undefined> {
  if (given.length <= MOST_PICTURES) return given
  const found = given.map(bytesOf)
  const sheets = arrangeSheets(found.map((bytes) => orThrow(imageFormat(bytes))))
  if (sheets.length > MOST_PICTURES) return undefined
  const drawn = sheets.map(async ({ places, ...size }) => {
    const pictures = places.flatMap(({ index, ...place }) => {
      const bytes = found[index]
      return bytes ? [{ ...place, bytes, name: pictureName(index) }] : []
    })
    return jpegUrl(orThrow(await drawSheet({ ...size, pictures })).bytes)
  })
  return Promise.all(drawn)
}

/** The same as they are kept with pupils' papers. Of too many there are the first. */
export async function picturesForGrading(given: readonly string[], pictures: Pictures): Promise<string[]> {
  const images = (await picturesForModel(given, pictures)) ?? given.slice(0, MOST_PICTURES)
  const wish = { type: 'image/jpeg', quality: JPEG_QUALITY, maxPixels: MOST_PIXELS / images.length } as const
  return Promise.all(images.map(async (image) => jpegUrl(orThrow(await pictures.convert(bytesOf(image), wish)).bytes)))
}
