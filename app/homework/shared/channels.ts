import type { SchoolAnswer } from '../../connection/shared/school-answer'
import type { Outcome } from '../../desktop/shared/outcome'
import type { PupilList, Registered } from '../../registration/shared/channels'
import type { HomeworkHistoryFilters, HomeworkHistoryResult } from './missing-history'
import type { HomeworkContext, MissingHomework } from './missing-homework'
import type { ReceiptPoints, ReceiptProgress, ReceiptScan, ReceiptSession } from './receipts'

/** The class that the page shows: it must be the one that is logged in. */
type ForClass<Question> = Question & { classId: string }

/** A refusal of the school, or a missing answer, goes to the page as it is. */
export type ReceiptAnswer<Found = object> = ({ success: true } & Found) | Extract<SchoolAnswer, { success: false }>

/** Homework that pupils have not handed in, as a teacher registers it. */
export type MissingHomeworkEntry = ForClass<HomeworkContext> & { operatorCode: string }

/** `supplement`: handed in late. `cancel`: registered by mistake. */
export type MissingHomeworkAction = 'supplement' | 'cancel'

declare module '../../desktop/shared/channels' {
  interface Requests {
    /** A pupil who is registered already is not registered twice. */
    'submit-homework': (list: PupilList<MissingHomeworkEntry>) => Registered
    /** What was registered for a day and subject; from this PC's memory while the school cannot be reached, or with `localOnly` at once. */
    'homework-missing-records': (
      wanted: ForClass<HomeworkContext> & { localOnly?: true },
    ) => Outcome<{ records: MissingHomework[]; fromLocal: boolean }>
    /** Each pupil of the list stands for one record, by its id. */
    'change-missing-homework': (list: PupilList<MissingHomeworkEntry & { action: MissingHomeworkAction }>) => Registered
    /** From this PC's memory. */
    'get-homework-history': (filters: ForClass<HomeworkHistoryFilters>) => Outcome<HomeworkHistoryResult>

    /** The first of today's sessions, if there is one. */
    'fetch-homework-receipt-sessions': (wanted: ForClass<{ subject: string }>) => ReceiptAnswer<{ session?: ReceiptSession }>
    'create-homework-receipt-session': (wanted: ForClass<{ subject: string; points: ReceiptPoints }>) => ReceiptAnswer<{ id: string }>
    'fetch-homework-receipt-session-detail': (wanted: ForClass<{ sessionId: string }>) => ReceiptAnswer<ReceiptProgress>
    'scan-homework-receipt': (scan: ForClass<{ sessionId: string; code: string; points: ReceiptPoints }>) => ReceiptAnswer<ReceiptScan>
    'close-homework-receipt-session': (wanted: ForClass<{ sessionId: string }>) => ReceiptAnswer
    /** What the teachers have set as points for the homework of a subject. */
    'fetch-homework-missing-list': (wanted: ForClass<{ subject: string }>) => ReceiptAnswer<{ points?: ReceiptPoints }>
  }
}
