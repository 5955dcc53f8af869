/*
 * Joins what the separate parts of the school know into one state for the teacher's desk, and
 * hands the desk's actions on to the part that carries them out. `state` keeps nothing itself and
 * collects everything anew on each call. The actions alter the records, logins, exits or
 * broadcasts, after which a change is reported so that the state can be read again.
 */
import { fields, text } from '../app/desktop/shared/read'
import type { createBroadcasts } from './broadcasts'
import type { ClassRecord } from './class-data'
import type { DeskActions, DeskState } from './desk/state'
import { type createDevices, EXIT_CODE } from './devices'
import type { Frame, OnlineDevice } from './gateway'
import type { createLogin } from './login'
import type { createReceived } from './received'
import { HEAD_TEACHER, SCHOOL } from './sample'

interface DeskViewNeeds {
  classes: ClassRecord[]
  online(): OnlineDevice[]
  login: ReturnType<typeof createLogin>
  devices: ReturnType<typeof createDevices>
  broadcasts: ReturnType<typeof createBroadcasts>
  received: ReturnType<typeof createReceived>['received']
  changed(): void
}

/**
 * The newest this many broadcasts are shown, newest first; older ones remain in `broadcasts.sent`.
 */
const SHOWN = 50

/** What the teacher's desk shows of the school, and what can be done there. */
export function createDeskView({ classes, online, login, devices, broadcasts, received, changed }: DeskViewNeeds) {
  // Reports a change only once `run` has succeeded. An unknown class, or an error from the record
  // such as a pupil's name that does not exist, goes to the caller without a report.
  const change = (classId: number, run: (record: ClassRecord) => void) => {
    const record = classes.find(({ id }) => id === classId)
    if (!record) throw new Error('没有这个班级')
    run(record)
    changed()
  }

  const actions: { [Name in keyof DeskActions]: (said: DeskActions[Name]) => void } = {
    // The chosen class is set last and so replaces any class named in a message. `broadcast`
    // reports each change itself, which is why nothing is reported here.
    send({ classId, messages }) {
      for (const message of messages) broadcasts.broadcast({ ...message, classId })
    },
    scan({ status }) {
      login.answerScan(status)
      changed()
    },
    exit({ id, decision }) {
      devices.decideExit(id, decision)
      changed()
    },
    timetable: ({ classId, day, period, subject }) => change(classId, (record) => record.changeTimetable(day, period, subject)),
    seats: ({ classId, first, second }) => change(classId, (record) => record.changeSeats(first, second)),
    duty: ({ classId, day, area, name }) => change(classId, (record) => record.changeDuty(day, area, name)),
  }

  // Joins a broadcast with what came back for it, by message id. Of several acknowledgements the
  // last one counts, whereas all confirmations are kept, as each may hold a different answer.
  const sentMessage = ({ cursor, classId, frame }: (typeof broadcasts.sent)[number]) => {
    const aboutIt = ({ messageId }: { messageId: string }) => messageId === frame.messageId
    return {
      id: text(frame.messageId),
      at: cursor,
      classId,
      kind: kindOf(frame),
      title: text(frame.title),
      content: text(frame.content) || text(frame.fileName),
      asksAnswer: frame.needsConfirmation === true,
      outcome: received.acknowledgements.filter(aboutIt).at(-1) ?? null,
      answers: received.confirmations.filter(aboutIt).map(({ at, feedbackText }) => ({ at, text: feedbackText })),
    }
  }

  // Duty entries are reduced to the pupil's name, while `seats` passes on the pupils as the record
  // holds them. A class that is not connected has null for `online`.
  const state = (): DeskState => ({
    school: SCHOOL.name,
    teacher: HEAD_TEACHER,
    classes: classes.map(({ id, name, passPhrase, lessons, courses, duty, seats }) => ({
      id,
      name,
      passPhrase,
      lessons,
      courses,
      duty: duty.map(({ day, area, pupil }) => ({ day, area, name: pupil.name })),
      seats,
      online: online().find(({ classId }) => classId === String(id)) ?? null,
    })),
    scan: login.waitingStatus(),
    exits: devices.waitingExits().map(({ id, kind }) => ({ id, kind, code: EXIT_CODE })),
    sent: broadcasts.sent.slice(-SHOWN).reverse().map(sentMessage),
  })

  return { state, actions }
}

/**
 * The first match decides, so the order goes from special to general. A picture sent with a file
 * name is "图片" because its type is tested before the name; a command comes first, whatever its
 * message type. `fileType` is read from the metadata, where `broadcast` puts it, but `fileName`
 * from the frame.
 */
function kindOf({ messageType, fileName, metadata }: Frame) {
  const { source, fileType, command } = fields(metadata)
  if (command) return `指令 ${command}`
  if (source === 'daily_safety') return '每日安全'
  if (source === 'head_teacher_message') return '班主任寄语'
  if (text(fileType).startsWith('image')) return '图片'
  if (messageType === 'audio') return '语音'
  if (fileName) return '文件'
  return messageType === 'text' ? '文字' : '通知'
}
