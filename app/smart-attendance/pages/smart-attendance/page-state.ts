import { dayPart } from '../../../attendance/shared/records-now'
import { schoolTime } from '../../../connection/kit/school-time'
import { beginRollCall } from '../../shared/roll-call'
import { sessionOf } from '../../shared/session'
import type { PicturedRollCall } from './detection'

export const SEATWISE = { shadow: '座位融合：影子对照', on: '座位融合：启用', off: '座位融合：关闭' } as const
export const GRIDS = { auto: '自动（推荐）', 4: '4x4 快速', 5: '5x5 标准', 6: '6x6 精细', 7: '7x7 极限测试' } as const

/** All that the page knows, apart from what its camera and the class's seats say. */
export interface PageState {
  call: PicturedRollCall
  /** The page has been told whose roll it takes. */
  hasSession: boolean
  /** The last message for people. */
  line: string
  /** Whether this PC keeps a roll that the school does not have yet. */
  isWaiting: boolean
  /** What is under way, by the name of its button. */
  working: string
  grid: string
  seatwiseMode: keyof typeof SEATWISE
}

const NOBODY = { classId: '', className: '', schoolId: '', schoolName: '' }

export const beginning = (): PageState => ({
  call: beginRollCall({ session: sessionOf({ mode: 'manual' }, NOBODY), time: dayPart(schoolTime()) }),
  hasSession: false,
  line: '准备中...',
  isWaiting: false,
  working: '',
  grid: 'auto',
  seatwiseMode: 'shadow',
})
