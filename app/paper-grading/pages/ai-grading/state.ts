import { assign } from '../../../desktop/shared/assign'
import { textForPeople } from '../../../desktop/shared/outcome'
import type { GradingPanel, PaperGradingHostState } from '../../shared/channels'
import type { PaperCollectionProgress } from '../../shared/collection'
import type { PaperGradingContext, PaperRecord } from '../../shared/papers'

/** What those at the stand are told; sometimes they have to answer. */
export interface Scan {
  title: string
  hint: string
  answer?: { label: string; press: () => void }
  /** Nothing goes on until somebody does as the title says. */
  isHeldUp?: boolean
  /** Whose paper was photographed last, as long as that is said. */
  taken?: string
}
/** Before anything is collected. */
const AT_REST: Scan = { title: '准备开始收取', hint: '选择模式后点击启动' }

const state = {
  context: null as PaperGradingContext | null,
  progress: null as PaperCollectionProgress | null,
  panel: 'capture' as GradingPanel,
  host: undefined as PaperGradingHostState | undefined,
  /** The collection is being started, ended or moved on; only one of these at a time. */
  isActing: false,
  /** A photo is on its way to the disk. */
  isSending: false,
  scan: AT_REST,
  /** Why the collection has paused by itself. */
  trouble: undefined as { title: string; hint: string } | undefined,
  notice: undefined as { message: string; tone: 'error' | 'success' } | undefined,
  result: null as PaperRecord | null,
  /** Whose paper has just come. */
  newest: '',
}
type State = typeof state
/** What the page knows and shows. Only the functions below change it, and each draws the page. */
export const page: Readonly<State> = state

let redraw = () => {}
let isWaiting = false
export function drawWith(run: () => void): void {
  redraw = run
}

/** Draws the page, once for all that changes at this moment. */
export function draw(): void {
  if (isWaiting) return
  isWaiting = true
  queueMicrotask(() => {
    isWaiting = false
    redraw()
  })
}

/** Something is known anew of the class, its collection or one of its papers. */
export function know(news: Partial<Pick<State, 'context' | 'progress' | 'result' | 'newest'>>): void {
  assign(state, news)
  draw()
}

/** The page has come to another place, or shows another panel. */
export function move(news: Partial<Pick<State, 'panel' | 'host'>>): void {
  assign(state, news)
  draw()
}

/** Has the page show that something goes on until it is done, or has failed. */
export async function during(what: 'isActing' | 'isSending', work: () => Promise<unknown>): Promise<void> {
  state[what] = true
  draw()
  try {
    await work()
  } finally {
    state[what] = false
    draw()
  }
}

const NOTICE_MS = { error: 6000, success: 2500 }
/** A notice that names pupils takes longer to read. */
const CHARACTER_MS = 200
let noticeTimer: ReturnType<typeof setTimeout> | undefined

export function notice(message: string, tone: 'error' | 'success'): void {
  clearTimeout(noticeTimer)
  state.notice = { message, tone }
  noticeTimer = setTimeout(
    () => {
      state.notice = undefined
      draw()
    },
    Math.max(NOTICE_MS[tone], message.length * CHARACTER_MS),
  )
  draw()
}

/** Tells those at the stand what to do next. */
export function say(title: string, hint = page.scan.hint, more: Omit<Scan, 'title' | 'hint'> = {}): void {
  const { scan } = page
  if (scan.title === title && scan.hint === hint && scan.answer?.press === more.answer?.press && scan.taken === more.taken) return
  state.scan = { title, hint, ...more }
  draw()
}

/** Says why the collection has paused by itself, or nothing more of that. */
export function sayTrouble(trouble?: State['trouble']): void {
  state.trouble = trouble
  draw()
}

const TOLD_MS = 5000
/**
 * Whether it is still said whose paper was photographed at this moment, though a hurried child has taken it away. Then the next one
 * has to read whose turn it is.
 */
export const isStillTold = (at = Number.NEGATIVE_INFINITY) => performance.now() - at < TOLD_MS

export const sayAtRest = () => say(AT_REST.title, AT_REST.hint)

/** Does what somebody has asked for, and says why where it cannot be done. */
export function safe(action: () => unknown): void {
  Promise.resolve()
    .then(action)
    .catch((error) => {
      const words = textForPeople(error)
      if (!words) console.error('[papers]', error)
      notice(words || '操作没有完成，请重试', 'error')
    })
}

export const session = () => page.progress?.session ?? null
export const isCapturing = () => session()?.status === 'capturing'
/** A collection that is not over. */
export const isOpen = () => !['finished', undefined].includes(session()?.status)
/** Whose turn it is, in the order of the seats. */
export const nextStudent = () => page.progress?.collection?.nextStudent
export const isShown = () => !document.hidden && (!page.host || (page.host.mode !== 'hidden' && page.host.visible))
