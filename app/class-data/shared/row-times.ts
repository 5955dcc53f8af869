import { chinaMoment, parseTime, validDate } from '../../desktop/shared/china-time'
import { first, firstText } from '../../desktop/shared/read'

/** When something that the school sends to a class was written and came, and until when it is to be shown. */
export interface RowTimes {
  /** As the school wrote it. */
  createdAt: string
  /** Moments; 0 where the time of day is not known. Only this PC knows `receivedAt`. */
  writtenAt: number
  receivedAt: number
  /** Undefined without an end, and not a number where the school's time cannot be read. */
  endsAt?: number
}

const DAY_MS = 86_400_000

export function readTimes(row: unknown): RowTimes {
  const createdAt = firstText(row, 'created_at', 'createdAt')
  const end = first(row, 'displayUntil', 'display_until', 'expiresAt', 'expires_at', 'expire_at', 'end_at')
  return {
    createdAt,
    writtenAt: momentOf(createdAt),
    receivedAt: momentOf(firstText(row, 'receivedAt', 'received_at')),
    // An end that names only a day includes that whole day.
    ...(end !== undefined && { endsAt: validDate(end) ? chinaMoment(end) + DAY_MS : parseTime(end) }),
  }
}

const momentOf = (given: string) => (/[T ]\d{2}:\d{2}/.test(given) && parseTime(given)) || 0
