import { projectAttendance } from '../../../attendance/shared/attendance-validity'
import { classToolData } from '../../../class-data/kit/class-tool-data'
import { pupilIdIn, readPupils } from '../../../class-data/shared/pupils'
import { chinaDate } from '../../../desktop/shared/china-time'
import { text } from '../../../desktop/shared/read'
import { ask, textForPeople } from '../../../page-kit/channels'
import { changePupils, noteRegistered, registeredNow } from '../../shared/roll-call'
import type { PageState } from './page-state'

/** Who came late is asked for again when the school could not say it. */
const REREAD_MS = 60_000

/** Asks who is in the class, and how the school has them. Returns `load`, which reads both anew. */
export function createClassList(state: PageState, { say, draw }: { say: (words: string) => void; draw: () => void }): () => Promise<void> {
  let rereading: ReturnType<typeof setTimeout> | undefined

  async function load(): Promise<void> {
    const mine = state.call
    const { classId } = mine.session
    if (!classId) return
    try {
      const answer = await classToolData.read('students', { classId })
      if (mine !== state.call) return
      if (!answer.success) return say(text(answer.message) || '加载学生失败')
      const isFirst = !mine.attendees.length
      changePupils(mine, readPupils(answer.data))
      await readRegistered()
      if (mine !== state.call) return
      // Later changes come by themselves, perhaps just when the page has to say something else.
      if (isFirst) say(`已加载 ${mine.attendees.length} 名学生。`)
      draw()
    } catch (error) {
      say(textForPeople(error) || '加载学生失败')
    }
  }

  /** Who is on leave stands in the day's overview; who came late, or not at all, only among its records. */
  async function readRegistered(): Promise<void> {
    const mine = state.call
    const { classId } = mine.session
    const now = Date.now()
    const [known, ...lists] = await Promise.all([
      ask('get-local-class-data', { module: 'attendanceToday', classId }),
      ...(['late', 'absent'] as const).map((status) => ask('get-attendance-history', { classId, date: chinaDate(now), status, page: 1 })),
    ])
    if (mine !== state.call || !known.success) return
    const records = lists.flatMap((answer) => (answer.success ? answer.records : []))
    const leaves = projectAttendance(known.data).leaves.map(pupilIdIn)
    const registered = registeredNow(records, leaves, now)
    clearTimeout(rereading)
    if (!lists.every(({ success }) => success)) {
      // Whoever was late still is, though the school can't be asked just now, or was told something new meanwhile.
      for (const [id, status] of mine.registered) if (status !== 'leave' && !registered.has(id)) registered.set(id, status)
      rereading = setTimeout(() => void load(), REREAD_MS)
    }
    noteRegistered(mine, registered)
  }

  return load
}
