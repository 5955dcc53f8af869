import { refuse } from '../../desktop/shared/outcome'
import { type Fields, fields, list, number, text, word } from '../../desktop/shared/read'

// The files that teachers send to the classroom, and which of them are taken.

export const MAX_FILES = 10
export const MAX_FILE_BYTES = 524_288_000
/** The most bytes in one piece of a file, as it is sent. */
export const MAX_CHUNK_BYTES = 262_144

/** With their dot, in lower case. Nothing that a double click would run. */
const ALLOWED_EXTENSIONS = new Set(
  (
    '.doc .docx .rtf .odt .pdf .txt .md .xls .xlsx .csv .ods .ppt .pptx .odp ' +
    '.jpg .jpeg .png .gif .webp .bmp .svg .mp3 .wav .m4a .aac .ogg .mp4 .webm .mov .avi .mkv .zip .rar .7z'
  ).split(' '),
)

/** One file of a batch, as the teacher has declared it. */
export interface FileTransferManifestEntry {
  fileId: string
  name: string
  size: number
  /** In lower case. */
  sha256: string
  /** The folder for this file; empty when it belongs in that of the batch. */
  subject: string
}

export interface FileTransferOptions {
  /** The folder under which the files are kept. */
  subject: string
  afterReceive: 'none' | 'open' | 'reveal'
  /** What becomes of a file whose name is taken. */
  conflictPolicy: 'unique' | 'overwrite' | 'skip'
}

/** What became of one file. Where it was skipped, `filePath` names the file that had its name already. */
export type TransferredFile = { fileId: string; name: string; size: number; status: 'saved' | 'skipped'; filePath: string }

export type FileTransferBatchResult = {
  ok: true
  transferId: string
  options: FileTransferOptions
  /** The folder of the first file. */
  directory: string
  files: TransferredFile[]
}

const ID = /^[\w-]{8,160}$/

/** One folder or file name out of a text that may hold anything. */
export function safeSegment(value: unknown, fallback: string, length = 80): string {
  // A name of a hundred thousand dots would keep the client busy for seconds.
  const given = String(value ?? '').slice(0, 1000)
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must not get into a name.
  const plain = given.replace(/[\\/:*?"<>|\u0000-\u001f]/g, '_')
  // The blanks at the end may hide dots, and a cut may end in one: ".." must not come back.
  const trim = (name: string) => name.trim().replace(/[\s.]+$/, '')
  return trim(trim(plain).slice(0, length)) || fallback
}

export function normalizeTransferId(value: unknown): string {
  const id = text(value)
  if (!ID.test(id)) refuse('文件传输标识无效')
  return id
}

export function normalizeOptions(value: unknown): FileTransferOptions {
  const { subject, afterReceive, conflictPolicy } = fields(value)
  return {
    subject: safeSegment(subject, '其他', 40),
    afterReceive: word(afterReceive, 'none', 'open', 'reveal'),
    conflictPolicy: word(conflictPolicy, 'unique', 'overwrite', 'skip'),
  }
}

/** All files of a batch by their ids. One that cannot be taken refuses them all, in words for the teacher. */
export function normalizeManifest(value: unknown): Map<string, FileTransferManifestEntry> {
  const declared = list(value)
  if (declared.length < 1 || declared.length > MAX_FILES) refuse('每批只能接收 1 至 10 个文件')
  const manifest = new Map<string, FileTransferManifestEntry>()
  for (const entry of declared.map(fields)) {
    const checked = normalizeEntry(entry, manifest)
    manifest.set(checked.fileId, checked)
  }
  return manifest
}

function normalizeEntry(entry: Fields, others: ReadonlyMap<string, unknown>): FileTransferManifestEntry {
  const fileId = text(entry.fileId)
  if (!ID.test(fileId) || others.has(fileId)) refuse('文件标识无效或重复')
  const name = text(entry.name)
  if (!name || name !== safeSegment(name, '', 255)) refuse('文件名无效')
  const size = number(entry.size)
  if (!Number.isInteger(size) || size < 1 || size > MAX_FILE_BYTES) refuse(`${name} 大小无效或超过 500MB`)
  const sha256 = text(entry.sha256).toLowerCase()
  if (!/^[\da-f]{64}$/.test(sha256)) refuse(`${name} 缺少有效 SHA-256`)
  const extension = extensionOf(name).toLowerCase()
  if (!ALLOWED_EXTENSIONS.has(extension)) refuse(`不允许接收 ${extension || '无扩展名'} 文件`)
  return { fileId, name, size, sha256, subject: safeSegment(entry.subject, '', 40) }
}

/** The extension, from the last dot on. A name that only begins with a dot has none. */
export const extensionOf = (name: string) => (name.lastIndexOf('.') > 0 ? name.slice(name.lastIndexOf('.')) : '')
