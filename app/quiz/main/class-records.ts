import { createReadStream, existsSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { createBackgroundFile } from '../../desktop/main/background-file'
import { parseInTurns } from '../../desktop/main/json-in-turns'
import { assign } from '../../desktop/shared/assign'
import { type Fields, fields, isFields, list, number, text } from '../../desktop/shared/read'
import type { BindingType, QuizActivity, QuizAnswer, QuizParticipant, QuizQuestion, ResponseMode } from '../shared/quiz'
import { createJournal, type Journal } from './journal'
import { refuseWith } from './quiz-refusal'

/** A device as the class uses it. */
export interface QuizClassDevice {
  id: string
  name: string
  person: string
  studentId: string
  bindingType?: BindingType
  groupName?: string
  responseMode?: ResponseMode
  groupSize?: number
  enabled?: boolean
  protocol?: 1 | 2
  kind?: string
  createdAt: number
  tokenHash?: string
  /** 0 until the device speaks. This and the next two values are not stored. */
  lastSeen: number
  lastKey?: string
  lastKeyAt?: number
}

export type ActivitySummary = Omit<QuizActivity, 'questions'> & {
  questions: number
  /** Set when the activity's file cannot be read. The file stays as it is. */
  isUnreadable?: true
}

type Found = { activity: QuizActivity; question: QuizQuestion }

/** What happens to a question, one line each in its activity's file. */
type Entry =
  | { activity: Omit<QuizActivity, 'questions'> }
  | { question: QuizQuestion }
  | { id: string; participant: string; answer: QuizAnswer }
  | { id: string; ended: Pick<QuizQuestion, 'endedAt' | 'endReason'> }
  | { id: string; correctAnswer: string }

const MOST_ACTIVITIES = 100
const DAMAGED = '本班无线作答数据文件损坏，已保留原文件，请先备份检查'
const UNREADABLE = '这次课堂的记录文件无法读取，已保留原文件，请先备份检查'
const NOT_KEPT = '没有保存到本机，请检查磁盘空间后重试'

/**
 * What this PC keeps of a class's quizzes. `class-<key>.json` has its devices and names its activities, each of which has a
 * file of its own, to which every answer is added as it comes. Earlier versions had all of it in the one file.
 */
export async function openClassRecords(folder: string, key: string) {
  const path = join(folder, `class-${key}.json`)
  const own = join(folder, `class-${key}`)
  const pathOf = (id: string) => join(own, `${id}.jsonl`)
  const journals = new Map<string, Journal>()
  const stored = existsSync(path) ? await readIndex(path) : {}
  const isEarlier = list(stored.activities).some((activity) => Array.isArray(fields(activity).questions))
  const devices = readDevices(stored.devices)
  let summaries = isEarlier ? await moveActivities(stored, pathOf) : list(stored.activities).flatMap(readSummary)
  /** The question that is on view. */
  let current: Found | null = null

  const counted = (): ActivitySummary[] =>
    summaries.map((summary) => (summary.id === latest?.id ? { ...summary, questions: latest.questions.length } : summary))

  const index = createBackgroundFile(path, () =>
    JSON.stringify({
      version: 2,
      devices: Object.values(devices).map(({ lastSeen, lastKey, lastKeyAt, ...kept }) => kept),
      activities: counted(),
      current: current && { activityId: current.activity.id, id: current.question.id },
    }),
  )
  const saveIndex = async () => (await index.save()) || refuseWith(500, NOT_KEPT)

  const unreadable = new Set<string>()
  /** The newest activity. Of all others, only the summary is kept in memory. */
  let latest: QuizActivity | undefined
  const read = async (id: string): Promise<QuizActivity | null> => {
    const summary = summaries.find((one) => one.id === id)
    if (!summary) return null
    if (latest?.id === id) return latest
    if (current?.activity.id === id) return current.activity
    await journals.get(id)?.settle()
    try {
      const questions = await readQuestions(pathOf(id), summary.questions > 0)
      unreadable.delete(id)
      return { ...summary, questions }
    } catch (error) {
      console.error('[quiz] not readable:', pathOf(id), (error as Error).message)
      unreadable.add(id)
      return refuseWith(500, UNREADABLE)
    }
  }
  /** The class goes on without what cannot be read: its next question begins a new activity. */
  const readIfPossible = (id: string) => read(id).catch(() => null)
  latest = (await readIfPossible(summaries.at(-1)?.id ?? '')) ?? undefined

  /** A new activity is named in the index before anything is asked in it: what nobody knows of would be lost. */
  const journalOf = (id: string, ready?: Promise<unknown>) => {
    const journal = journals.get(id) ?? createJournal(pathOf(id), ready)
    journals.set(id, journal)
    return journal
  }
  const add = (activityId: string, entry: Entry) =>
    journalOf(activityId)
      .append(entry)
      .catch((error) => {
        console.error('[quiz] an answer sheet was not written:', error)
        return refuseWith(500, NOT_KEPT)
      })

  const records = {
    devices,
    latest: () => latest,
    current: () => current?.question ?? null,
    summaries: (): readonly ActivitySummary[] =>
      counted().map((summary) => (unreadable.has(summary.id) ? { ...summary, isUnreadable: true } : summary)),
    read,
    /** Writes who uses which device, and what is on view. */
    save: async (): Promise<void> => void (await saveIndex()),

    async find(id: string): Promise<Found> {
      // Mostly it is one of the newest.
      for (const summary of [...summaries].reverse()) {
        const activity = await readIfPossible(summary.id)
        const question = activity?.questions.find((one) => one.id === id)
        if (activity && question) return { activity, question }
      }
      return refuseWith(404, '题目记录不存在')
    },
    /** Brings a question on view again, or none. */
    view(found: Found | null): void {
      current = found
    },

    async begin(activity: QuizActivity): Promise<void> {
      summaries = [...counted(), { ...activity, questions: 0 }]
      const gone = summaries.slice(0, -MOST_ACTIVITIES)
      summaries = summaries.slice(-MOST_ACTIVITIES)
      latest = activity
      current = null
      const saved = saveIndex()
      // The journal waits for this promise, and tells of a failure.
      saved.catch(() => {})
      const { questions, ...named } = activity
      await Promise.all([saved, journalOf(activity.id, saved).append({ activity: named })])
      for (const { id } of gone.filter((one) => !unreadable.has(one.id))) {
        await journals.get(id)?.close()
        journals.delete(id)
        await rm(pathOf(id), { force: true }).catch((error) => console.warn('[quiz] an old activity stays on the disk:', error))
      }
    },
    /** Asks a question in the latest activity. */
    async ask(question: QuizQuestion): Promise<void> {
      if (!latest) throw new Error('no activity to ask in')
      const activity = latest
      activity.questions.push(question)
      current = { activity, question }
      try {
        await Promise.all([add(activity.id, { question }), saveIndex()])
      } catch (error) {
        activity.questions = activity.questions.filter((one) => one !== question)
        if (current?.question === question) current = null
        throw error
      }
    },
    /** Writes a question anew, with its answers: the last line about it counts. */
    amend: (question: QuizQuestion) => add(question.activityId, { question }),
    answer: (question: QuizQuestion, participant: string, answer: QuizAnswer) =>
      add(question.activityId, { id: question.id, participant, answer }),
    end: ({ id, activityId, endedAt, endReason }: QuizQuestion) => add(activityId, { id, ended: { endedAt, endReason } }),
    correct: ({ id, activityId, correctAnswer }: QuizQuestion) => add(activityId, { id, correctAnswer }),

    async close(): Promise<void> {
      await index.settle()
      for (const journal of journals.values()) await journal.close()
    },
    /** At quitting. */
    closeNow: index.close,
  }

  const seen = fields(stored.current)
  const activity = await readIfPossible(text(seen.activityId))
  const question = activity?.questions.find(({ id }) => id === seen.id)
  if (activity && question) current = { activity, question }
  if (isEarlier) await records.save()
  return records
}

export type ClassRecords = Awaited<ReturnType<typeof openClassRecords>>

async function readIndex(path: string): Promise<Fields> {
  const content = await readFile(path)
  try {
    const stored = await parseInTurns(content)
    const { devices, activities } = fields(stored)
    if ((isFields(devices) || Array.isArray(devices)) && Array.isArray(activities)) return fields(stored)
  } catch (error) {
    console.error('[quiz] not readable:', path, (error as Error).message)
  }
  return refuseWith(500, DAMAGED)
}

/** Without a prototype: devices name themselves, `constructor` if they like. */
function readDevices(stored: unknown): Record<string, QuizClassDevice> {
  const devices: Record<string, QuizClassDevice> = Object.create(null)
  for (const device of Array.isArray(stored) ? stored : Object.values(fields(stored))) {
    const { id, createdAt } = fields(device)
    if (!text(id)) continue
    const { name, person, studentId } = fields(device)
    const said = { id: text(id), name: text(name), person: text(person), studentId: text(studentId) }
    devices[said.id] = { ...fields(device), ...said, createdAt: number(createdAt) || 0, lastSeen: 0, lastKey: '', lastKeyAt: 0 }
  }
  return devices
}

const readSummary = (stored: unknown): ActivitySummary[] => {
  const { id, title, createdAt, questions } = fields(stored)
  // The id names a file.
  if (!/^[\w-]{1,80}$/.test(text(id))) return []
  return [{ id: text(id), title: text(title), createdAt: number(createdAt) || 0, questions: number(questions) || 0 }]
}

/** Gives each activity of the one large file a file of its own. If this is cut off, it begins anew at the next start. */
async function moveActivities(stored: Fields, pathOf: (id: string) => string): Promise<ActivitySummary[]> {
  const summaries: ActivitySummary[] = []
  for (const activity of list(stored.activities).slice(-MOST_ACTIVITIES)) {
    const questions = list(fields(activity).questions).filter(isFields)
    for (const summary of readSummary({ ...fields(activity), questions: questions.length })) {
      const { questions: _count, ...named } = summary
      const lines = [{ activity: named }, ...questions.map(({ events, ...question }) => ({ question }))]
      const path = pathOf(summary.id)
      const journal = createJournal(path)
      // An earlier attempt that was cut off may have left this file.
      await rm(path, { force: true })
      await Promise.all(lines.map((line) => journal.append(line)))
      await journal.close()
      summaries.push(summary)
      await new Promise(setImmediate)
    }
  }
  return summaries
}

/** An activity's questions with all that happened to them. Fails when there should be some and nothing makes sense. */
async function readQuestions(path: string, isAsked: boolean): Promise<QuizQuestion[]> {
  const questions = new Map<string, QuizQuestion>()
  if (!existsSync(path)) return []
  let [understood, unfinished] = [0, 0]
  for await (const line of linesOf(path)) {
    if (!line) continue
    const entry = entryOf(line)
    if (!entry) {
      unfinished++
      continue
    }
    understood++
    if ('activity' in entry) continue
    if ('question' in entry) {
      questions.set(entry.question.id, entry.question)
      continue
    }
    const question = questions.get(entry.id)
    if (!question) continue
    if ('answer' in entry) question.answers[entry.participant] = entry.answer
    else if ('ended' in entry) assign(question, { status: 'ended', ...entry.ended })
    else question.correctAnswer = entry.correctAnswer
  }
  if (isAsked && !understood) throw new Error('no line makes sense')
  if (unfinished) console.warn('[quiz] lines that a power cut has left unfinished:', unfinished)
  // The client ended while such a question was asked. One that is asked now is in memory.
  for (const question of questions.values()) {
    if (question.status === 'active') assign(question, { status: 'ended', endReason: 'restart' })
  }
  return [...questions.values()]
}

/** `readline` would keep quiet about a file that fails, and wait for ever. */
async function* linesOf(path: string): AsyncGenerator<string> {
  let begun = ''
  for await (const piece of createReadStream(path, 'utf8')) {
    const lines = (begun + piece).split('\n')
    begun = lines.pop() ?? ''
    yield* lines
  }
  yield begun
}

function entryOf(line: string): Entry | undefined {
  try {
    const said = fields(JSON.parse(line))
    const { id, activity, question, participant, answer, ended, correctAnswer } = said
    if (isFields(activity)) return said as Entry
    if (isFields(question) && text(question.id)) {
      const answers = assign(Object.create(null), fields(question.answers))
      return {
        question: { ...(question as unknown as QuizQuestion), participants: list(question.participants) as QuizParticipant[], answers },
      }
    }
    const isWhole = text(id) && ((text(participant) && isFields(answer)) || isFields(ended) || typeof correctAnswer === 'string')
    if (isWhole) return said as Entry
  } catch {
    // A power cut has left it unfinished.
  }
  return undefined
}
