import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { writeWhole } from '../../desktop/main/files'
import type { Pictures } from '../../desktop/main/pictures'
import { orThrow, refuse } from '../../desktop/shared/outcome'
import { imageFormat } from '../../desktop/shared/pictures'
import { fields, text } from '../../desktop/shared/read'
import type { QuizImage } from '../shared/channels'

const LONGEST_SIDE = 2200
const MOST_PIXELS_ACROSS = 12_000
const MOST_CHARACTERS = 14 * 2 ** 20
const MOST_FILE_BYTES = 10 * 2 ** 20
const QUALITY = 0.88

const urlOf = (jpeg: Uint8Array) => `data:image/jpeg;base64,${Buffer.from(jpeg).toString('base64')}`

/** The pictures that classes were asked about. One that is stored twice is one file. */
export function createQuestionImages({
  folder,
  pictures,
  scopeKey,
  chooseFile,
}: {
  folder: string
  pictures: Pictures
  /** The key of the class that is logged in; fails without one. */
  scopeKey: () => string
  /** Undefined when nobody chooses one. */
  chooseFile: (speaker: unknown) => Promise<string | undefined>
}) {
  const pathOf = (key: string, id: string) => join(folder, key, id)

  /** Stores a picture for the class with this key, unless another one has logged in meanwhile. */
  async function store(bytes: Uint8Array, label: string, key: string, changed = '班级已切换，请重新上传'): Promise<QuizImage> {
    const format = orThrow(imageFormat(bytes))
    if (Math.max(format.width, format.height) > MOST_PIXELS_ACROSS) refuse('图片尺寸过大')
    const wish = { type: 'image/jpeg', quality: QUALITY, maxWidth: LONGEST_SIDE, maxHeight: LONGEST_SIDE } as const
    const { bytes: jpeg } = orThrow(await pictures.convert(bytes, wish))
    if (scopeKey() !== key) refuse(changed)
    const id = `${createHash('sha256').update(jpeg).digest('hex')}.jpg`
    if (!existsSync(pathOf(key, id))) writeWhole(pathOf(key, id), jpeg)
    return { id, label: text(label).slice(0, 100) || '拍照题目', dataUrl: urlOf(jpeg) }
  }

  async function read(id: unknown, invalid = '图片编号无效'): Promise<QuizImage> {
    const key = scopeKey()
    const name = text(id)
    if (!/^[0-9a-f]{64}\.jpg$/.test(name)) refuse(invalid)
    const jpeg = await readFile(pathOf(key, name)).catch(() => refuse('题目图片已不在本机，请重新上传'))
    return { id: name, dataUrl: urlOf(jpeg) }
  }

  return {
    store,
    /** The picture of the question above the slides, as a data URL. */
    url: async (id: string): Promise<string> => (await read(id, '请先上传或拍摄题目图片')).dataUrl,
    async request(wanted: unknown, speaker: unknown): Promise<QuizImage | null> {
      const key = scopeKey()
      const { id, dataUrl } = fields(wanted)
      if (id !== undefined) return read(id)
      if (dataUrl !== undefined) {
        const isPhoto = typeof dataUrl === 'string' && dataUrl.length <= MOST_CHARACTERS
        const [, photo] = (isPhoto && /^data:image\/(?:jpeg|png);base64,([A-Za-z0-9+/]+=*)$/.exec(dataUrl)) || []
        return store(Buffer.from(photo ?? refuse('拍照图片无效或过大'), 'base64'), '拍照题目', key)
      }
      const path = await chooseFile(speaker)
      if (!path) return null
      if (scopeKey() !== key) refuse('班级已切换，请重新上传')
      if ((await stat(path)).size > MOST_FILE_BYTES) refuse('请选择10MB以内的图片')
      return store(await readFile(path), basename(path), key)
    },
  }
}

export type QuestionImages = ReturnType<typeof createQuestionImages>
