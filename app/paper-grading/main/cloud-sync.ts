import { isDeepStrictEqual } from 'node:util'
import type { SchoolAnswer } from '../../connection/shared/school-answer'
import type { Clock } from '../../desktop/main/clock'
import { assign } from '../../desktop/shared/assign'
import { fields, list, number, text } from '../../desktop/shared/read'
import type { Questions } from '../../questions/main'
import type { PaperGradingSyncStatus, PaperReview } from '../shared/papers'
import { clip } from '../shared/task'
import type { OpenArchive, PaperArchive } from './paper-archive'
import { isDoubtful, type PaperSummary, type StoredPaper } from './stored-paper'

const SOON_MS = 400
const NEXT_MS = 500
const PATIENCE_MS = 20_000
/**
 * The slowest line that is waited for, in bytes a millisecond: all classes of a school photograph their papers at the end of the
 * same lesson.
 */
const SLOWEST_LINE = 32
const MOST_UPLOADS = 5
const MOST_ASKED = 50
/** How many papers the school is asked for at once, newest first, when somebody wants news of them: those of some days. */
const MOST_WANTED = 250
/** How often the school is asked for news of papers at most, unless somebody wants them now. */
const PULL_EVERY_MS = 30_000
const FIRST_WAIT_MS = 5000
const LONGEST_WAIT_MS = 300_000
/** With these answers the school refuses one paper. It may still take the next one. */
const REJECTED = [400, 403, 404, 409, 413, 422]

const NO_MARKS = '服务器尚未支持逐题圈注，原图与标注已保存在本机；更新服务器后请刷新重试'

/** Why a run has ended early. */
class Stopped extends Error {
  constructor(
    message: string,
    readonly status = 0,
    /** The school has surely kept nothing of what it was told. */
    readonly isNotKept = false,
  ) {
    super(message)
  }
}

function dataOf(answer: SchoolAnswer): unknown {
  if (answer.success) return answer.data
  const { message, status, cause } = answer
  // Whoever says 500 or more may have failed only after the paper was kept, or be a gateway that speaks for the school.
  throw new Stopped(message, status, cause === 'unreachable' || (cause === 'refused' && status < 500))
}

/** What the school is told of a paper. The pictures are added when it is sent. */
function payloadOf({ id, classId, student, task, analysis, createdAt }: StoredPaper): Record<string, unknown> {
  const { title, subject, questionText, referenceAnswer, rubric, maxScore, options } = task
  const judged = analysis && {
    feedback: analysis.feedback,
    score: analysis.score,
    // Of a name on the paper that is another pupil's, the school learns only this.
    uncertain: isDoubtful(analysis),
    questionText: analysis.questionText,
    transcription: analysis.transcription,
    steps: analysis.steps,
    ...(analysis.annotations?.length && { annotations: analysis.annotations }),
  }
  return {
    classId,
    studentId: student?.id,
    localId: id,
    task: { title, subject, questionText, referenceAnswer, rubric, maxScore, options, questionImages: [] },
    analysis: judged,
    capturedAt: createdAt,
  }
}

const hasMarks = (payload: unknown) => list(fields(fields(payload).analysis).annotations).length > 0

export interface SyncNeeds {
  clock: Clock
  archive: PaperArchive
  request: Questions['requestDesktopAI']
  /**
   * The collection whose photos are likely to be replaced. The school gets them afterwards, since it keeps whatever it once has, also
   * under a wrong name.
   */
  unsettled: () => Promise<string | undefined>
}

/** Sends the class's papers to the school, each once, and fetches what teachers say of them there. */
export function createPaperGradingSync({ clock, archive, request, unsettled }: SyncNeeds) {
  const fresh = (): PaperGradingSyncStatus => ({ supported: null, pending: 0, lastError: '', uploading: false })
  let status = fresh()
  let session = ''
  let isBusy = false
  let isDisposed = false
  let cancel: (() => void) | undefined
  // `pulledAt` and `notBefore` are times of the steady clock, which nobody can set.
  let pulledAt = Number.NEGATIVE_INFINITY
  let notBefore = 0
  let pullFrom = 0
  let failures = 0

  function schedule(ms = SOON_MS): void {
    if (isDisposed) return
    cancel ??= clock.after(ms, () => {
      cancel = undefined
      void run()
    })
  }

  /** Never rejects. */
  async function run(force = false): Promise<PaperGradingSyncStatus> {
    if (isDisposed || isBusy) return { ...status }
    isBusy = true
    let opened: OpenArchive | undefined
    try {
      opened = await archive.open()
      if (opened.scope.session !== session) {
        session = opened.scope.session
        status = fresh()
        pulledAt = Number.NEGATIVE_INFINITY
        pullFrom = failures = notBefore = 0
      }
      await synchronise(opened, force)
    } catch (error) {
      if (opened && archive.isCurrent(opened.scope)) fail(error as Error)
      // Otherwise nobody is logged in, another class is, or the papers of this one cannot be read.
    } finally {
      isBusy = false
      status.uploading = false
    }
    // The class that is logged in by now has papers of its own to send.
    if (opened && !archive.isCurrent(opened.scope)) schedule(0)
    return { ...status }
  }

  function fail(error: Error): void {
    failures += 1
    const wait = Math.min(LONGEST_WAIT_MS, FIRST_WAIT_MS * 2 ** Math.min(failures - 1, 6))
    notBefore = clock.steadyNow() + wait
    status.lastError = error instanceof Stopped ? error.message.slice(0, 300) || '网络暂不可用' : '同步失败'
    if (!(error instanceof Stopped)) console.error('[papers] not synchronised:', error)
    schedule(wait)
  }

  async function synchronise(opened: OpenArchive, force: boolean): Promise<void> {
    const { store, ensureCurrent } = opened
    const sent = store.all().filter(({ archived, cloudId }) => archived && cloudId)
    const waiting = toUpload(opened, await unsettled())
    status.pending = waiting.length
    if (!waiting.length && !sent.length) return
    const wait = notBefore - clock.steadyNow()
    if (!force && wait > 0) return schedule(wait)
    status.uploading = true

    const papers = await Promise.all(waiting.map(({ id }) => store.read(id)))
    const wantsMarks = !status.annotationsSupported && papers.some((paper) => hasMarks(paper.cloudPayload ?? payloadOf(paper)))
    if (force || !status.supported || wantsMarks) {
      const able = fields(dataOf(await request({ path: '/paper-grading/capabilities', timeoutMs: PATIENCE_MS })))
      ensureCurrent()
      if (able.supported !== true) throw new Stopped('服务器尚未启用作业云同步')
      assign(status, { supported: true, annotationsSupported: able.annotations === true })
    }

    let rejection: Error | undefined
    for (const { id } of waiting) {
      // Somebody may have it graded anew by now.
      if (store.busy.has(id)) continue
      const { cloudPayload: earlier } = await store.read(id)
      try {
        await upload(opened, await withPayload(opened, id))
      } catch (error) {
        if (!archive.isCurrent(opened.scope)) throw error
        const message = (error instanceof Stopped && error.message.slice(0, 300)) || '上传失败'
        const failed = { deliveryStatus: 'pending_upload', deliveryError: message, deliveryAttemptAt: clock.now() } as const
        const isNotKept = error instanceof Stopped && error.isNotKept
        // A grade that comes before the next attempt goes along with it.
        await store.change(id, (now) => ({ ...now, ...failed, cloudPayload: isNotKept ? earlier : now.cloudPayload }))
        if (!(error instanceof Stopped && REJECTED.includes(error.status))) throw error
        rejection = error
      }
    }
    if (force || clock.steadyNow() - pulledAt >= PULL_EVERY_MS) await pull(opened, force ? MOST_WANTED : MOST_ASKED)
    if (rejection) throw rejection

    failures = notBefore = 0
    status.lastError = ''
    status.pending = toUpload(opened, await unsettled()).length
    if (status.pending) schedule(NEXT_MS)
  }

  async function upload({ store, ensureCurrent }: OpenArchive, { id, photo, task, cloudPayload }: StoredPaper): Promise<void> {
    if (hasMarks(cloudPayload) && !status.annotationsSupported) throw new Stopped(NO_MARKS, 409, true)
    const questionImages = await Promise.all((task.questionPhotos ?? []).map(store.photo))
    const image = await store.photo(photo)
    const body = { ...cloudPayload, task: { ...fields(cloudPayload?.task), questionImages }, image }
    const length = [image, ...questionImages].reduce((sum, picture) => sum + picture.length, 0)
    const timeoutMs = PATIENCE_MS + length / SLOWEST_LINE
    const answer = await request({ method: 'POST', path: '/paper-grading/submissions', body, timeoutMs })
    ensureCurrent()
    const { id: given, version } = fields(dataOf(answer))
    const cloudId = text(given)
    if (!/^\d+$/.test(cloudId)) throw new Stopped('服务器未确认作业编号')
    const sent = { cloudId, cloudVersion: version, localVersion: version, deliveryStatus: 'uploaded', deliveryError: '' } as const
    await store.change(id, (paper) => ({ ...paper, ...sent }))
  }

  /** Asks the school for news of the newest papers, and of some earlier ones, each time of the next. */
  async function pull({ scope, store, ensureCurrent }: OpenArchive, newest: number): Promise<void> {
    const known = new Map<string, string>()
    // A school that was restored from an old backup gives the same ids again. Such an id belongs to the newest paper.
    for (const { id, archived, cloudId } of store.all()) if (archived && cloudId && !known.has(cloudId)) known.set(cloudId, id)
    const ids = [...known.keys()]
    const askFrom = async (from: number) => {
      const query = { classId: scope.classId, ids: ids.slice(from, from + MOST_ASKED).join(',') }
      const { items } = fields(dataOf(await request({ path: '/paper-grading/sync', query, timeoutMs: PATIENCE_MS })))
      ensureCurrent()
      for (const item of list(items)) {
        const id = known.get(text(fields(item).id))
        if (id) await store.change(id, (paper) => merged(paper, item))
      }
    }
    for (let from = 0; from < Math.min(newest, ids.length); from += MOST_ASKED) await askFrom(from)
    pullFrom = Math.max(pullFrom, newest)
    if (pullFrom < ids.length) await askFrom(pullFrom)
    pullFrom = pullFrom + MOST_ASKED < ids.length ? pullFrom + MOST_ASKED : 0
    pulledAt = clock.steadyNow()
  }

  return {
    schedule,
    /**
     * Sends papers and asks for news of them. With `force` it does so at once, also after failures, and asks anew what the school
     * can do.
     */
    run,
    status: () => ({ ...status }),
    /** Call when the school is back: what failed without it is tried again soon. */
    retry(ms?: number): void {
      failures = notBefore = 0
      cancel?.()
      cancel = undefined
      schedule(ms)
    },
    dispose(): void {
      isDisposed = true
      cancel?.()
    },
  }
}

/** The papers to send, but for those of one collection; those that have failed come last. */
function toUpload({ store }: OpenArchive, unsettled: string | undefined): PaperSummary[] {
  return store
    .all()
    .filter(({ id, student, archived, cloudId, isReady }) => student && archived && !cloudId && isReady && !store.busy.has(id))
    .filter(({ sessionId }) => !sessionId || sessionId !== unsettled)
    .sort((one, other) => (one.deliveryAttemptAt ?? 0) - (other.deliveryAttemptAt ?? 0))
    .slice(0, MOST_UPLOADS)
}

/**
 * Adds what the school is sent of a paper. It stays the same once the school may have it, so that the school knows the paper again
 * when it is sent anew because its arrival was not confirmed.
 */
const withPayload = ({ store }: OpenArchive, id: string) =>
  store.change(id, (paper) => (paper.cloudPayload ? undefined : { ...paper, cloudPayload: payloadOf(paper) }))

/** The paper with what the school says of it; nothing where that is known already. */
function merged(paper: StoredPaper, item: unknown): StoredPaper | undefined {
  const { version, review, status, analysis, publishedAt } = fields(item)
  const next: StoredPaper = {
    ...paper,
    cloudVersion: version,
    cloudReview: reviewOf(review),
    cloudStatus: clip(status, 40),
    cloudAnalysis: analysis ?? null,
    publishedAt: text(publishedAt) || null,
  }
  return isDeepStrictEqual({ ...paper }, next) ? undefined : next
}

function reviewOf(given: unknown): PaperReview | null {
  if (given === undefined || given === null) return null
  const { score, annotations, feedback, at } = fields(given)
  return {
    score: Number.isFinite(number(score)) ? number(score) : null,
    feedback: text(feedback),
    ...(Array.isArray(annotations) && { annotations }),
    ...(text(at) && { at: text(at) }),
  }
}
