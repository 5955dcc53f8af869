import { refuse } from '../../desktop/shared/outcome'
import { list, number } from '../../desktop/shared/read'
import type { PaperGradingStudent } from '../shared/papers'

/** Whose turn it is, as the disk has it. */
interface StoredTurn {
  /** The class in the order of its seats; empty unless papers are collected in that order. */
  seatOrder: readonly PaperGradingStudent[]
  /** The place in `seatOrder` of the pupil whose turn it is; its length once everybody had a turn. */
  seatCursor: number
  lastSeatCursor?: number
  /** While the last paper is photographed anew: what `seatCursor` becomes after that. */
  seatAfterRetake?: number
  /** How many photos there were when `seatCursor` last moved on after one. */
  shots?: number
}

/** The papers of a collection, the newest first. */
type Papers = readonly { student: PaperGradingStudent | null }[]

/** The turn in a new collection, which begins with the named pupil, or else with the first. */
export const firstTurn = (seatOrder: readonly PaperGradingStudent[], startId: string) =>
  createSeatTurn({ seatOrder, seatCursor: Math.max(0, seatOrder.map(({ id }) => id).indexOf(startId)), shots: 0 })

/** The turn as a collection on the disk has it. The first versions knew no seats. */
export const readTurn = (stored: { [Name in keyof StoredTurn]?: unknown }) =>
  createSeatTurn({
    ...(stored as StoredTurn),
    seatOrder: list(stored.seatOrder) as PaperGradingStudent[],
    seatCursor: number(stored.seatCursor) || 0,
  })

/** Whose turn it is to hand in a paper, in the order of the seats. */
function createSeatTurn({ seatOrder, seatCursor, lastSeatCursor, seatAfterRetake, shots }: StoredTurn) {
  let turn = { seatCursor, lastSeatCursor, seatAfterRetake, shots }

  /** Gives the turn to the next pupil whose paper is missing; after a paper was photographed anew, to whoever had it before. */
  function moveOn(papers: Papers): void {
    const handedIn = new Set(papers.map(({ student }) => student?.id))
    const missing = seatOrder.findIndex(({ id }, seat) => seat > turn.seatCursor && !handedIn.has(id))
    turn = {
      seatCursor: turn.seatAfterRetake ?? (missing < 0 ? seatOrder.length : missing),
      lastSeatCursor: turn.seatCursor,
      seatAfterRetake: undefined,
      shots: papers.length,
    }
  }

  return {
    /** Nobody once everybody had a turn, or where papers come in no such order. */
    pupil: () => seatOrder[turn.seatCursor],
    canRetake: () => turn.lastSeatCursor !== undefined,
    stored: (): StoredTurn => ({ seatOrder, ...turn }),
    moveOn,

    /**
     * Moves on when papers have come to the disk and the turn has not: the client ended in between, or the class logged in anew.
     * Nobody is asked again for a paper that is there.
     */
    catchUp(papers: Papers): void {
      if (!seatOrder.length || papers.length <= (turn.shots ?? papers.length)) return
      const last = seatOrder.findIndex(({ id }) => id === papers[0]?.student?.id)
      if (last >= 0 && last !== turn.seatCursor) turn = { ...turn, seatCursor: last, seatAfterRetake: undefined }
      moveOn(papers)
    },

    skip(): void {
      if (turn.seatCursor >= seatOrder.length) refuse('已到名单末尾')
      turn = { ...turn, seatCursor: turn.seatCursor + 1, seatAfterRetake: undefined }
    },

    /** Gives the turn back to whoever handed in last. */
    retake(): void {
      const last = turn.lastSeatCursor ?? refuse('还没有上一份作业')
      turn = { ...turn, seatCursor: last, seatAfterRetake: turn.seatAfterRetake ?? turn.seatCursor }
    },
  }
}

export type SeatTurn = ReturnType<typeof createSeatTurn>
