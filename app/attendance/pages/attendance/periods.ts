import { classToolData } from '../../../class-data/kit/class-tool-data'
import { text } from '../../../desktop/shared/read'
import { textForPeople } from '../../../page-kit/channels'
import { periods } from '../../shared/attendance-entry-scope'
import type { LeavePeriod } from '../../shared/leave-details'

interface Known {
  list: readonly LeavePeriod[]
  /** Shown while no lesson is chosen. */
  title: string
  hint: string
}

const FAILED = '课时读取失败'

/** The class's lessons, for attendance that counts for one of them alone. `changed` is called when there are other lessons, or none. */
export function createPeriods(changed: () => void) {
  let classId = ''
  let newest = 0
  let known: Known = { list: [], title: '正在读取课时…', hint: '等待班级登录' }

  async function load(next: string, localOnly = false): Promise<void> {
    const ticket = ++newest
    const take = (found: Known) => {
      if (ticket !== newest) return
      known = found
      changed()
    }
    if (next !== classId) take({ list: [], title: '正在读取课时…', hint: next ? '' : '等待班级登录' })
    classId = next
    if (classId) take(await read(classId, localOnly))
  }

  classToolData.subscribe(({ keys }) => {
    if (keys.includes('periods')) return load(classId, true)
  })

  return {
    get list() {
      return known.list
    },
    get title() {
      return known.title
    },
    get hint() {
      return known.hint
    },
    load,
  }
}

async function read(classId: string, localOnly: boolean): Promise<Known> {
  try {
    const answer = await classToolData.read('periods', { classId, localOnly })
    if (!answer.success) return { list: [], title: FAILED, hint: text(answer.message) || FAILED }
    const list = periods(answer.data)
    return list.length
      ? { list, title: '请选择节次', hint: '仅登记所选这一节课，不计作全天。' }
      : { list, title: '暂无可用课时', hint: '请先在管理后台课程表页设置作息时间。' }
  } catch (error) {
    return { list: [], title: FAILED, hint: textForPeople(error) || FAILED }
  }
}
