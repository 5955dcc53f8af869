import { comparableName, type Pupil, pupilIdIn, pupilName } from '../../class-data/shared/pupils'
import { fields, firstText, isTrue, list, number } from '../../desktop/shared/read'
import { pupilKey } from './missing-homework'

/** Homework of one subject that is being collected. */
export interface ReceiptSession {
  id: string
  submitted: number
  expected: number
}

/** One pupil's homework. */
export interface Receipt {
  /** Empty when the school only names the pupil. */
  studentId: string
  name: string
}

/** Where the school only names a pupil, the class list knows the key. Empty when it has the name twice: nobody knows whose homework it is. */
export function receiptKey({ studentId, name }: Receipt, pupils: readonly Pick<Pupil, 'name' | 'record'>[]): string {
  if (studentId) return studentId
  const [pupil, namesake] = pupils.filter((each) => comparableName(each.name) === comparableName(name))
  return pupil && !namesake ? pupilKey(pupil.record) : ''
}

/** What a session has by now. */
export interface ReceiptProgress {
  submitted: number
  expected: number
  received: Receipt[]
}

/** What the school knows of a code that was held in front of the camera. */
export interface ReceiptScan extends ReceiptProgress {
  /** Whose homework it is; nobody's when the school does not know the code. */
  pupil?: Receipt
  /** The homework was handed in before. */
  isRepeated: boolean
  points: number
}

/** What pupils get for homework that they hand in. */
export type ReceiptPoints = { isOn: boolean; value: number }

export const readSession = (row: unknown): ReceiptSession => ({
  id: firstText(row, 'id'),
  submitted: count(row, 'submitted_count', 'submittedCount') ?? 0,
  expected: count(row, 'expected_count', 'expectedCount') ?? 0,
})

export function readProgress(data: unknown): ReceiptProgress {
  const { session, records } = fields(data)
  const received = readReceived(records)
  return {
    submitted: count(session, 'submitted_count', 'submittedCount') ?? received.length,
    expected: count(session, 'expected_count', 'expectedCount') ?? list(records).length,
    received,
  }
}

export function readScan(data: unknown): ReceiptScan {
  const { records, matched, alreadySubmitted, pointsAdded } = fields(data)
  const [fresh] = list(matched)
  const found = fresh ?? list(alreadySubmitted)[0]
  const pupil = found === undefined ? undefined : readReceipt(found)
  return {
    submitted: count(data, 'submittedCount') ?? 0,
    expected: count(data, 'totalCount') ?? 0,
    received: [...readReceived(records), ...(pupil ? [pupil] : [])],
    pupil,
    isRepeated: !fresh,
    points: fresh ? (count(list(pointsAdded)[0], 'points') ?? 0) : 0,
  }
}

/** Nothing when the teachers have set no homework of the subject. */
export function readPoints(data: unknown): ReceiptPoints | undefined {
  const { assignment } = fields(data)
  if (!assignment) return undefined
  return { isOn: isTrue(fields(assignment).enable_points), value: count(assignment, 'points_value') || 1 }
}

const readReceived = (records: unknown) =>
  list(records)
    .filter((record) => firstText(record, 'receipt_status', 'receiptStatus').toLowerCase() === 'submitted')
    .map(readReceipt)

const readReceipt = (record: unknown): Receipt => ({
  studentId: pupilIdIn(record),
  name: pupilName(record) || '未知学生',
})

function count(record: unknown, ...names: string[]): number | undefined {
  const value = number(firstText(record, ...names))
  return Number.isFinite(value) ? value : undefined
}
