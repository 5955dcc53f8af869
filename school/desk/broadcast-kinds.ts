import type { IconName } from '../../app/page-kit/icons'
import { MEDIA } from '../media-list'
import { HEAD_TEACHER_MESSAGE, SAFETY } from '../sample'

export interface Draft {
  title: string
  content: string
  displayMode: string
  popupDuration: number
  enableTTS: boolean
  needsConfirmation: boolean
  /** The names of the chosen files. */
  files: string[]
}

interface Kind {
  label: string
  icon: IconName
  hint: string
  /** The title that the form begins with. */
  title?: string
  content?: string
  files?: readonly { fileName: string; mediaUrl: string; fileType: string }[]
  /** Several files at once. */
  several?: boolean
  /** Messages of this kind fill the screen, whatever display is chosen. */
  wholeScreen?: boolean
  /** The classroom can read it aloud. */
  isSpoken?: boolean
  message(draft: Draft): object
}

export const KINDS = {
  text: {
    label: '文字',
    icon: 'message',
    hint: '写给全班的话',
    content: '下午第二节改上体育，请带好跳绳到操场集合',
    isSpoken: true,
    message: () => ({ messageType: 'text' }),
  },
  notice: {
    label: '通知',
    icon: 'bell',
    hint: '通知内容',
    title: '家长会通知',
    content: '本周五下午四点召开家长会，请同学们把座位整理好，课本放进抽屉。',
    message: () => ({ messageType: 'notice' }),
  },
  pictures: {
    label: '图片',
    icon: 'image',
    hint: '图片说明（可不填）',
    files: MEDIA.pictures,
    several: true,
    message: ({ content }) => ({ messageType: 'file', content: undefined, textDescription: content || undefined }),
  },
  file: {
    label: '文件',
    icon: 'folder',
    hint: '文件说明（可不填）',
    files: [MEDIA.text, MEDIA.letter, MEDIA.film],
    message: ({ content }) => ({ messageType: 'file', content: undefined, textDescription: content || undefined }),
  },
  voice: {
    label: '语音',
    icon: 'microphone',
    hint: '语音说明（可不填）',
    files: [MEDIA.voice],
    message: ({ content }) => ({ messageType: 'audio', content: undefined, textDescription: content || undefined }),
  },
  safety: {
    label: '每日安全',
    icon: 'warning',
    hint: '提醒内容',
    title: SAFETY.title,
    content: SAFETY.content,
    wholeScreen: true,
    isSpoken: true,
    message: ({ title, content }) => ({
      messageType: 'text',
      displayMode: 'daily_safety_fullscreen',
      source: 'daily_safety',
      dailySafety: { ...SAFETY, title, content },
    }),
  },
  headTeacher: {
    label: '班主任寄语',
    icon: 'star',
    hint: '寄语内容',
    title: HEAD_TEACHER_MESSAGE.title,
    content: HEAD_TEACHER_MESSAGE.content,
    wholeScreen: true,
    isSpoken: true,
    message: ({ title, content }) => ({
      messageType: 'text',
      displayMode: 'head_teacher_message_fullscreen',
      source: 'head_teacher_message',
      headTeacherMessage: { ...HEAD_TEACHER_MESSAGE, title, content },
    }),
  },
} satisfies Record<string, Kind>

export type KindName = keyof typeof KINDS

export const kinds: Record<KindName, Kind> = KINDS

export function newDraft(kind: KindName): Draft {
  const { title = '', content = '', files = [], isSpoken = false } = kinds[kind]
  return {
    title,
    content,
    displayMode: 'banner',
    popupDuration: 120,
    enableTTS: isSpoken,
    needsConfirmation: false,
    files: files.slice(0, 1).map(({ fileName }) => fileName),
  }
}

/** One message, or one for each file. */
export function messagesOf(kind: KindName, draft: Draft, now = Date.now()): Record<string, unknown>[] {
  const { files, message } = kinds[kind]
  const { title, content, displayMode, popupDuration, enableTTS, needsConfirmation } = draft
  const common = {
    title: title || undefined,
    content,
    displayMode,
    popupDuration,
    enableTTS,
    needsConfirmation,
    // Nobody wants this morning's message tomorrow.
    expiresAt: new Date(now + 3_600_000).toISOString(),
    ...message(draft),
  }
  return files ? files.filter(({ fileName }) => draft.files.includes(fileName)).map((file) => ({ ...common, ...file })) : [common]
}
