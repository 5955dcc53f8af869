import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Ground } from '../ground'
import { ok, type Reply } from '../http'
import { MEDIA } from '../media-list'
import { melody } from '../melody'
import { checksum, png, uint16, uint32 } from '../png'

const TRIP_RULES = `春游安全须知

一、听从老师安排，不离开队伍。
二、上下车排队，系好安全带。
三、带好水壶、帽子和雨衣。
四、不靠近水边，不采摘野果。
五、有事先告诉组长和老师。
`

const LETTER = [
  '致家长的一封信',
  '尊敬的家长：',
  '本周五学校组织春游，请为孩子准备午餐、饮水和雨具，早上七点五十前到校。',
  '感谢您的支持！',
  '实验小学三年级组',
]

const file = (type: string, make: () => Uint8Array): (() => Reply) => {
  let bytes: Uint8Array | undefined
  return () => {
    bytes ??= make()
    return { headers: { 'Content-Type': type }, body: bytes }
  }
}

const kept = (type: string, name: string) => file(type, () => readFileSync(join(__dirname, 'media', name)))
const drawing = (name: string) => kept('image/svg+xml', `${name}.svg`)

const files: Record<string, () => Reply> = {
  '/uploads/sports-day.svg': drawing('sports-day'),
  '/uploads/spring-trip.svg': drawing('spring-trip'),
  '/uploads/experiment.svg': drawing('experiment'),
  '/uploads/morning.jpg': kept('image/jpeg', 'morning.jpg'),
  '/uploads/experiment.webm': kept('video/webm', 'experiment.webm'),
  '/uploads/trip-rules.txt': file('text/plain; charset=utf-8', () => Buffer.from(TRIP_RULES)),
  '/uploads/letter.docx': file(MEDIA.letter.fileType, () => document(LETTER)),
  '/uploads/voice.wav': file('audio/wav', () => melody([523, 659, 784, 1047, 784, 1047].map((pitch) => [pitch, 0.35]))),
  '/uploads/avatars/li.png': file('image/png', () => portrait(256)),
}

/** The size in bytes of a file that the school serves. */
export function sizeOf(path = '') {
  const content = files[path]?.().body
  return content instanceof Uint8Array ? content.length : undefined
}

/** The files that teachers attach, and the school's voice. */
export function media({ openRoutes }: Ground) {
  openRoutes({
    ...Object.fromEntries(Object.entries(files).map(([path, answer]) => [`GET ${path}`, answer])),

    'GET /api/v2/tts/voices': () =>
      ok([
        { key: 'female-lively', voiceName: '女声活泼' },
        { key: 'male-news', voiceName: '男声播音' },
      ]),
    'POST /api/v2/tts/ensure': ({ body }) => {
      const { text = '', voiceKey } = body as { text?: string; voiceKey?: string }
      const spoken = Buffer.from(text.slice(0, 100)).toString('base64url')
      return ok({ audioUrl: `/public/tts/${spoken}.wav`, voiceName: voiceKey, cached: false })
    },
    // The school has no voice: it hums a text, one note for each character.
    'GET /public/tts/:spoken.wav': ({ part }) => ({
      headers: { 'Content-Type': 'audio/wav' },
      body: melody([...Buffer.from(part.spoken ?? '', 'base64url').toString()].map(note)),
    }),
  })
}

const note = (character: string): [number, number] => [
  /[\p{P}\s]/u.test(character) ? 0 : 220 * 2 ** (((character.codePointAt(0) ?? 0) % 10) / 12),
  0.16,
]

/** A teacher's head and shoulders. It is a PNG, since clients would keep a drawing in SVG under the name of a JPEG. */
function portrait(size: number) {
  const [ground, dress, hair, skin] = ['e2f2ec', '0f7b5f', '2b2320', 'f2cdb0'] as const
  const within = (x: number, y: number, centreX: number, centreY: number, width: number, height: number) =>
    ((x - centreX) / width) ** 2 + ((y - centreY) / height) ** 2 < 1
  return png(size, size, (column, row) => {
    const [x, y] = [column / size, row / size]
    if (within(x, y, 0.5, 0.44, 0.16, 0.2) && y > 0.34) return skin
    if (within(x, y, 0.5, 0.42, 0.24, 0.26) && y < 0.62) return hair
    if (within(x, y, 0.5, 0.64, 0.07, 0.1)) return skin
    return within(x, y, 0.5, 1.02, 0.36, 0.32) ? dress : ground
  })
}

/** A Word document of plain paragraphs. */
function document(paragraphs: string[]) {
  const xml = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>'
  const schemas = 'http://schemas.openxmlformats.org'
  const body = paragraphs.map((paragraph) => `<w:p><w:r><w:t>${paragraph}</w:t></w:r></w:p>`).join('')
  return archive({
    '[Content_Types].xml':
      `${xml}<Types xmlns="${schemas}/package/2006/content-types">` +
      '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
      `<Override PartName="/word/document.xml" ContentType="${MEDIA.letter.fileType}.main+xml"/></Types>`,
    '_rels/.rels':
      `${xml}<Relationships xmlns="${schemas}/package/2006/relationships">` +
      `<Relationship Id="rId1" Type="${schemas}/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/></Relationships>`,
    'word/document.xml': `${xml}<w:document xmlns:w="${schemas}/wordprocessingml/2006/main"><w:body>${body}</w:body></w:document>`,
  })
}

/** A ZIP archive without compression. */
function archive(files: Record<string, string>) {
  let offset = 0
  const parts = Object.entries(files).map(([name, content]) => {
    const data = Buffer.from(content)
    const path = Buffer.from(name)
    const sizes = Buffer.concat([uint32(checksum(data)), uint32(data.length), uint32(data.length), uint16(path.length), uint16(0)])
    // Version 2.0, no flags, stored, 1 January 1980.
    const common = Buffer.concat([uint16(20), uint16(0), uint16(0), uint16(0), uint16(33), sizes])
    const local = Buffer.concat([uint32(0x04034b50), common, path, data])
    const entry = Buffer.concat([uint32(0x02014b50), uint16(20), common, Buffer.alloc(10), uint32(offset), path])
    offset += local.length
    return { local, entry }
  })
  const entries = Buffer.concat(parts.map(({ entry }) => entry))
  const count = uint16(parts.length)
  const end = Buffer.concat([uint32(0x06054b50), uint32(0), count, count, uint32(entries.length), uint32(offset), uint16(0)])
  return Buffer.concat([...parts.map(({ local }) => local), entries, end])
}
