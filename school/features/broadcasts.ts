import { fields, firstText, text } from '../../app/desktop/shared/read'
import { parseRemoteCommandContent } from '../../app/remote-control/shared/command-content'
import type { Frame } from '../gateway'
import type { Ground } from '../ground'
import { ok } from '../http'
import { HEAD_TEACHER as teacher } from '../sample'
import { sizeOf } from './media'

declare module '../ground' {
  interface Features {
    broadcasts: ReturnType<typeof broadcasts>
  }
}

/** What a teacher sends. Anything beyond these fields travels too. */
export interface Broadcast {
  classId?: string | number
  messageId?: string
  messageType?: 'text' | 'notice' | 'notification' | 'audio' | 'file' | 'image' | 'image_group' | 'command'
  displayMode?: 'banner' | 'popup' | 'fullscreen' | 'daily_safety_fullscreen' | 'head_teacher_message_fullscreen'
  title?: string
  content?: string
  /** A path on the school's server, or a whole address. */
  mediaUrl?: string
  fileName?: string
  fileType?: string
  fileSize?: number
  needsConfirmation?: boolean
  enableTTS?: boolean
  /** Seconds. */
  popupDuration?: number
  createdAt?: string
  expiresAt?: string
  setAsWallpaper?: boolean
  [detail: string]: unknown
}

// The client takes these from the frame itself and everything else from its metadata.
const IN_FRAME = new Set(
  (
    'messageId classId messageType displayMode title content mediaUrl fileName sender senderRole senderAvatar senderAccountId ' +
    'senderAvatarVersion needsConfirmation enableTTS ttsVoiceType popupDuration createdAt expiresAt setAsWallpaper'
  ).split(' '),
)

const PAGE = 100

const SHOWN = 50

/** The desk's names for commands. A command with several actions has a name for each of them. */
const COMMANDS: Readonly<Record<string, string>> = {
  lock_app: '应用锁屏',
  unlock_app: '应用解锁',
  lock_system: '锁定 Windows',
  shutdown_system: '立即关机',
  schedule_shutdown: '预约关机',
  cancel_shutdown_schedule: '取消关机',
  launch_app: '打开应用',
  'launch_app paper_grading': '提醒收作业',
  classroom_start: '开始早午读或自习',
  classroom_stop: '结束早午读或自习',
  'smart-attendance:start': '智能考勤',
  'smart-attendance:snapshot': '教室照片',
  'smart-attendance:stop': '停止智能考勤',
  'camera-control': '看教室',
  'camera-control start': '打开摄像头',
  'camera-control stop': '关闭摄像头',
  'camera-control switch': '换摄像头',
  'camera-control desktop': '看屏幕',
  'camera-control set-quality': '调整清晰度',
  'camera-control start-local-recording': '开始录像',
  'camera-control stop-local-recording': '停止录像',
}

const NOTICES = [
  ['眼保健操检查', '今天上午第二节课后检查眼保健操，请大家认真做操。'],
  ['流感季节提醒', '课间请开窗通风，饭前便后洗手，不舒服及时告诉老师。'],
] as const

/** What a classroom did with a broadcast. */
interface Acknowledgement {
  at: number
  messageId: string
  status: string
  action?: string
  errorMessage?: string
  classId: string
  deviceId: string
}

/** What a class answered. */
interface Confirmation {
  at: number
  messageId: string
  classId: string
  feedbackType: string
  feedbackText: string
}

/** What teachers send to classes, kept for those that are away. */
export function broadcasts({ now, next, origin, findClass, routes, openRoutes, hear, push, keep, waitFor }: Ground) {
  const sent: { cursor: number; classId: string; frame: Frame }[] = []
  const acknowledgements: Acknowledgement[] = []
  const confirmations: Confirmation[] = []
  // A new class's screen is not to be empty.
  const morning = NOTICES.map(([title, content], index) => ({
    id: `notice-${index + 1}`,
    title,
    content,
    createdAt: new Date(now() - (index + 1) * 600_000).toISOString(),
  }))

  hear({
    'broadcast.delivery.ack'(frame) {
      keep(acknowledgements, {
        messageId: text(frame.messageId),
        status: text(frame.status),
        action: text(frame.action) || undefined,
        errorMessage: text(frame.errorMessage) || undefined,
        classId: text(frame.classId),
        deviceId: text(frame.deviceId),
      })
    },
  })
  openRoutes({
    'POST /api/v2/message-delivery/confirm': ({ body }) => {
      keep(confirmations, {
        messageId: firstText(body, 'message_id'),
        classId: firstText(body, 'class_id'),
        feedbackType: firstText(body, 'feedback_type'),
        feedbackText: firstText(body, 'feedback_text'),
      })
      return ok(undefined, { message: '反馈已送达老师' })
    },
  })
  routes({
    'GET /api/v2/broadcasts/history': ({ classId }) => ok(historyOf(classId)),
    'GET /api/v2/broadcasts/desktop-notices/:classId': ({ classId }) => ok(noticesOf(classId)),
    'GET /api/v2/desktop/broadcast-catch-up': ({ classId, query }) => {
      const after = Number(query.get('afterId') ?? 0)
      const limit = Math.min(Number(query.get('limit') ?? PAGE), PAGE)
      // A command of this morning is not to be run at noon.
      const missed = sent.filter(
        ({ cursor, frame, classId: to }) => to === String(classId) && cursor > after && frame.messageType !== 'command',
      )
      const page = missed.slice(0, limit)
      return ok({
        items: page.map(({ frame: { type: _, metadata, ...item } }) => ({ ...item, metadata: JSON.stringify(metadata) })),
        nextCursor: String(page.at(-1)?.cursor ?? after),
        hasMore: missed.length > page.length,
      })
    },
  })

  /** What the class's notice list shows. */
  const noticesOf = (classId: number) => [
    ...sent
      .filter(({ classId: to, frame }) => to === String(classId) && ['text', 'notice', 'notification'].includes(text(frame.messageType)))
      .map(({ frame }) => ({
        id: frame.messageId,
        title: frame.title,
        content: frame.content,
        createdAt: frame.createdAt,
        expiresAt: frame.expiresAt,
        message_type: frame.messageType,
        targetType: 'class',
        targetId: classId,
        sender: frame.sender,
        sender_role: frame.senderRole,
        needs_confirmation: Number(frame.needsConfirmation === true),
        isConfirmed: confirmations.some(({ messageId }) => messageId === frame.messageId),
      }))
      .reverse()
      .slice(0, 30),
    ...morning.map((notice) => ({
      ...notice,
      targetType: 'class',
      targetId: classId,
      sender: `${teacher.name}老师`,
      sender_role: 'teacher',
    })),
  ]

  /** All that the class was sent, as the school's database has it. */
  const historyOf = (classId: number) => [
    ...sent
      .filter(({ classId: to, frame }) => to === String(classId) && frame.messageType !== 'command')
      .map(({ frame }) => ({
        id: frame.messageId,
        message_type: frame.messageType,
        title: frame.title,
        content: frame.content ?? null,
        media_url: frame.mediaUrl && new URL(text(frame.mediaUrl)).pathname,
        sender_name: frame.sender,
        sender_role: frame.senderRole,
        file_name: frame.fileName,
        created_at: frame.createdAt,
        metadata: JSON.stringify(frame.metadata),
      }))
      .reverse(),
    ...morning.map(({ id, title, content, createdAt }) => ({
      id,
      message_type: 'notice',
      title,
      content,
      sender_name: `${teacher.name}老师`,
      sender_role: 'teacher',
      created_at: createdAt,
    })),
  ]

  /** Returns the message's id. Classes that are away catch up later. */
  function send({ classId: to, ...message }: Broadcast) {
    const classId = findClass(to).id
    const cursor = next()
    const at = new Date(now()).toISOString()
    const all = {
      messageId: `m${cursor}`,
      messageType: 'text',
      displayMode: 'banner',
      sender: `${teacher.name}老师`,
      senderRole: 'teacher',
      senderAvatar: teacher.avatar,
      senderAccountId: teacher.id,
      senderAvatarVersion: '1',
      createdAt: at,
      fileSize: sizeOf(message.mediaUrl),
      ...message,
      mediaUrl: message.mediaUrl && new URL(message.mediaUrl, origin()).href,
    }
    const entries = Object.entries(all).filter(([, value]) => value !== undefined)
    const frame: Frame = {
      type: 'broadcast.message',
      classId: String(classId),
      ...Object.fromEntries(entries.filter(([name]) => IN_FRAME.has(name))),
      metadata: {
        ...Object.fromEntries(entries.filter(([name]) => !IN_FRAME.has(name) && name !== 'metadata')),
        ...fields(message.metadata),
      },
    }
    sent.push({ cursor, classId: String(classId), frame })
    push({ ...frame, gatewaySentAt: at }, classId)
    return all.messageId
  }

  const sentMessage = ({ cursor, frame }: (typeof sent)[number]) => {
    const aboutIt = ({ messageId }: { messageId: string }) => messageId === frame.messageId
    return {
      at: cursor,
      kind: kindOf(frame),
      title: text(frame.title),
      // A command's content is for the PC alone.
      content: frame.messageType === 'command' ? '' : text(frame.content) || text(frame.fileName),
      isCommand: frame.messageType === 'command',
      asksAnswer: frame.needsConfirmation === true,
      /** What the classroom's PC did with it last. */
      outcome: acknowledgements.filter(aboutIt).at(-1),
      answers: confirmations.filter(aboutIt),
    }
  }

  return {
    /** The newest first. */
    onDesk: (classId: number) =>
      sent
        .filter((message) => message.classId === String(classId))
        .slice(-SHOWN)
        .reverse()
        .map(sentMessage),
    acknowledgements,
    confirmations,
    send,
    /** The messages that no PC of the class has acknowledged. Commands are left out: one of this morning is not to be run at noon. */
    unacknowledged: (classId: string) =>
      sent
        .filter(({ classId: to, frame }) => to === classId && frame.messageType !== 'command')
        .map(({ frame }) => frame)
        .filter(({ messageId }) => !acknowledgements.some((item) => item.messageId === messageId)),
    /** A teacher's remote command. */
    command: (command: string, instructions: object = {}, message: Broadcast = {}) =>
      send({ messageType: 'command', content: JSON.stringify(instructions), metadata: { command }, ...message }),
    /** What the classroom's PC did with a message. */
    acknowledged: (messageId: string) =>
      waitFor(() => acknowledgements.find((item) => item.messageId === messageId), `the acknowledgement of ${messageId}`),
    /** What the class answered. */
    confirmed: (messageId: string) =>
      waitFor(() => confirmations.find((item) => item.messageId === messageId), `the answer to ${messageId}`),
  }
}

function kindOf({ messageType, fileName, setAsWallpaper, metadata, content }: Frame) {
  const { source, fileType, command } = fields(metadata)
  if (command) {
    const { cameraAction, appId } = parseRemoteCommandContent({ content })
    return COMMANDS[`${command} ${cameraAction ?? appId}`] ?? COMMANDS[text(command)] ?? `指令 ${command}`
  }
  if (setAsWallpaper) return '桌面壁纸'
  if (source === 'daily_safety') return '每日安全'
  if (source === 'head_teacher_message') return '班主任寄语'
  if (messageType === 'image' || text(fileType).startsWith('image')) return '图片'
  if (messageType === 'audio') return '语音'
  if (fileName) return '文件'
  return messageType === 'text' ? '文字' : '通知'
}
