import { between } from '../../desktop/shared/read'
import type { StudentGroup, TrayRandomCallRoster } from './random-call-roster'

const FIRST_TICKS = 22
const LATER_TICKS = 14
const TICK_MS = 68

type Student = { name: string }

/** A draw: names run by, and one of them stays. */
type RandomCallRoll = ({ kind: 'student'; pool: readonly Student[] } | { kind: 'group'; pool: readonly StudentGroup[] }) & {
  ticksLeft: number
  paused: boolean
}

export interface RandomCallState {
  /** The name in front of the class: any name while names run by, then the drawn one. */
  shown: string
  roll: Readonly<Pick<RandomCallRoll, 'kind' | 'paused'>> | null
  all: number
  remaining: number
  /** The names of this round, in the order in which they were drawn. */
  drawn: readonly string[]
  /** How many names the draws under way are to reach. */
  target: number
  /** The last drawn group. */
  group: StudentGroup | null
  lastMode: RandomCallRoll['kind']
}

export type RandomCall = ReturnType<typeof createRandomCall>

/** Draws names, nobody twice before everybody was drawn, and groups, which are never used up. */
export function createRandomCall({
  roster,
  after,
  random,
  changed,
}: {
  roster: Pick<TrayRandomCallRoster, 'students' | 'schemes'>
  /** Runs once after so many milliseconds; returns its own undo. */
  after: (ms: number, run: () => void) => () => void
  random: () => number
  changed: (state: RandomCallState) => void
}) {
  // Two pupils of one name are two entries.
  const students: readonly Student[] = roster.students.map((name) => ({ name }))
  let remaining = students
  let drawn: string[] = []
  let target = 1
  let roll: RandomCallRoll | null = null
  let group: StudentGroup | null = null
  let lastMode: RandomCallRoll['kind'] = 'student'
  let shown = ''
  let cancelTick = () => {}

  const tellChange = () => changed({ shown, roll, all: students.length, remaining: remaining.length, drawn, target, group, lastMode })

  const anyOf = <Item>(pool: readonly Item[]) => pool[Math.floor(random() * pool.length)] as Item

  function start(drawing: Pick<RandomCallRoll, 'kind' | 'pool'>) {
    if (roll || !drawing.pool.length) return
    roll = { ...(drawing as RandomCallRoll), ticksLeft: drawn.length ? LATER_TICKS : FIRST_TICKS, paused: false }
    tick()
  }

  function tick() {
    if (!roll) return
    if (!roll.ticksLeft) return finishRoll()
    roll.ticksLeft -= 1
    shown = anyOf<Student>(roll.pool).name
    cancelTick = after(TICK_MS, tick)
    tellChange()
  }

  function finishRoll() {
    if (!roll) return
    cancelTick()
    const ended = roll
    roll = null
    lastMode = ended.kind
    if (ended.kind === 'group') {
      group = anyOf(ended.pool)
      shown = group.name
    } else {
      const student = anyOf(ended.pool)
      remaining = remaining.filter((other) => other !== student)
      drawn = [...drawn, student.name]
      shown = student.name
      if (drawn.length < target && remaining.length) return start({ kind: 'student', pool: remaining })
    }
    tellChange()
  }

  function resetRound() {
    cancelTick()
    roll = null
    remaining = students
    drawn = []
    target = 1
    group = null
    lastMode = 'student'
    if (students.length) start({ kind: 'student', pool: remaining })
    else tellChange()
  }

  return {
    drawMore(count: number) {
      if (roll || !Number.isInteger(count) || count < 1 || count > remaining.length) return
      target = drawn.length + count
      start({ kind: 'student', pool: remaining })
    },
    drawGroup(scheme: number) {
      start({ kind: 'group', pool: roster.schemes[scheme]?.groups ?? [] })
    },
    togglePause() {
      if (!roll) return
      roll.paused = !roll.paused
      cancelTick()
      if (roll.paused) tellChange()
      else tick()
    },
    finishRoll,
    resetRound,
  }
}

/** What was typed as a number of names that can be drawn. */
export const drawableCount = (typed: string | number, remaining: number) =>
  between(Math.round(Number(typed)) || 1, 1, Math.max(1, remaining))
