import { classToolData } from '../../../class-data/kit/class-tool-data'
import { readPupils } from '../../../class-data/shared/pupils'
import { text } from '../../../desktop/shared/read'
import { ask, textForPeople } from '../../../page-kit/channels'
import { changePupils, noteRecords } from '../../shared/roll-call'
import type { PicturedRollCall } from './detection'
import type { PageState } from './page-state'

/** How soon the school is asked again when it could not say what it has on record of the class. */
const AGAIN_MS = 60_000

/** Reads who is in the class, and what the school has on record of them. */
export function createClassList(state: PageState, { say, draw }: { say: (words: string) => void; draw: () => void }) {
  let asking: ReturnType<typeof setTimeout> | undefined
  let loading: Promise<void> | undefined
  let isWanted = false

  /**
   * Reads both anew. While a whole class is being registered, news comes with each pupil: all that comes during one reading is read
   * together after it.
   */
  function load(): Promise<void> {
    isWanted = true
    loading ??= loadWanted().finally(() => {
      loading = undefined
    })
    return loading
  }

  async function loadWanted(): Promise<void> {
    while (isWanted) {
      isWanted = false
      await loadOnce(state.call)
    }
  }

  async function loadOnce(call: PicturedRollCall): Promise<void> {
    const { classId } = call.session
    if (!classId) return
    try {
      const answer = await classToolData.read('students', { classId })
      if (call !== state.call) return
      if (!answer.success) return say(text(answer.message) || '加载学生失败')
      const isFirst = !call.attendees.length
      changePupils(call, readPupils(answer.data))
      await readRecords(call)
      if (call !== state.call) return
      // Later changes come by themselves, perhaps just when the page has to say something else.
      if (isFirst) say(`已加载 ${call.attendees.length} 名学生。`)
      draw()
    } catch (error) {
      say(textForPeople(error) || '加载学生失败')
    }
  }

  /** Reads what phones and other pages have registered meanwhile. */
  async function readRecords(call: PicturedRollCall): Promise<void> {
    const { session, time } = call
    const answer = await ask('get-attendance-now', { classId: session.classId, time })
    if (!answer.success) return
    noteRecords(call, answer)
    if (call === state.call) state.isWaiting = Boolean(answer.onTheirWay?.length)
    clearTimeout(asking)
    if (!answer.isComplete) asking = setTimeout(load, AGAIN_MS)
  }

  return { load, readRecords }
}
