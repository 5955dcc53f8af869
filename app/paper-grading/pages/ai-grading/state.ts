import { textForPeople } from '../../../desktop/shared/outcome'
import type { GradingPanel, PaperGradingHostState } from '../../shared/channels'
import type { PaperCollectionProgress } from '../../shared/collection'
import type { PaperGradingContext, PaperRecord } from '../../shared/papers'

/** What those at the stand are told; sometimes they have to answer. */
export interface Scan {
  title: string
  hint: string
  answer?: { label: string; press: () => void }
}
/** Before anything is collected. */
export const AT_REST: Scan = { title: '准备开始收取', hint: '选择模式后点击启动' }

/** All that the page shows. Whoever changes it calls `draw`. */
export const page = {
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

const NOTICE_MS = { error: 6000, success: 2500 }
/** A notice that names pupils takes longer to read. */
const CHARACTER_MS = 200
let noticeTimer: ReturnType<typeof setTimeout> | undefined

export function notice(message: string, tone: 'error' | 'success'): void {
  clearTimeout(noticeTimer)
  page.notice = { message, tone }
  noticeTimer = setTimeout(
    () => {
      page.notice = undefined
      draw()
    },
    Math.max(NOTICE_MS[tone], message.length * CHARACTER_MS),
  )
  draw()
}

/** Tells those at the stand what to do next. */
export function say(title: string, hint = page.scan.hint, answer?: Scan['answer']): void {
  const { scan } = page
  if (scan.title === title && scan.hint === hint && scan.answer?.press === answer?.press) return
  page.scan = { title, hint, answer }
  draw()
}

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
