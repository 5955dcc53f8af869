import { chinaClock } from '../../app/desktop/shared/china-time'
import type { ClassId, Ground } from '../ground'
import { ok } from '../http'

declare module '../ground' {
  interface Features {
    reminders: ReturnType<typeof reminders>
  }
}

/** What a class is reminded of, by its own PC. Anything beyond these fields goes into the row as it is. */
export interface Reminder {
  kind?: 'dailySafety' | 'scheduledBroadcasts' | 'voiceReminders'
  title: string
  content: string
  /** `HH:MM`; a minute from now when it is left out. */
  time?: string
  /** `1-5`; every day when it is left out. */
  weekdays?: string
  displayMode?: string
  [detail: string]: unknown
}

/** What plays at its minute in the classroom, whether or not the school is there. */
export function reminders({ now, next, byClass, routes, announce, broadcasts }: Ground) {
  const remindersOf = byClass(() => [] as (Required<Pick<Reminder, 'kind' | 'title' | 'content' | 'time'>> & Reminder & { id: number })[])
  let version = 1

  function changed(classId?: ClassId) {
    version++
    // Clients wait up to this long so that a whole school does not ask at once. Here is one PC.
    announce(['local-recurring-rules'], classId, { syncSpreadMs: 1000 })
  }

  /** The reminders as the school's server has them, where each kind has names of its own for the same things. */
  function rowsOf(classId: number, wanted: Reminder['kind']) {
    return remindersOf(classId)
      .filter(({ kind }) => kind === wanted)
      .map(({ kind, time, weekdays = '1-7', displayMode, ...row }) => {
        const common = { status: 'active', ...row, displayMode }
        if (kind === 'dailySafety') return { sourceType: 'weekly_plan', weekday: weekdays, publishTime: `${time}:00`, ...common }
        if (kind === 'scheduledBroadcasts') {
          return { scheduleType: 'weekly', scheduleWeekday: weekdays, scheduleTime: time, metadata: { enableTts: true }, ...common }
        }
        return { reminderType: 'custom', contentTemplate: row.content, repeatEnabled: 1, weekdays, scheduleTime: time, ...common }
      })
  }

  routes({
    'GET /api/v2/desktop/local-recurring-rules': ({ classId }) =>
      ok({
        version: String(version),
        dailySafety: rowsOf(classId, 'dailySafety'),
        scheduledBroadcasts: rowsOf(classId, 'scheduledBroadcasts'),
        voiceReminders: rowsOf(classId, 'voiceReminders'),
      }),
  })

  const find = (id: number, classId?: ClassId) => {
    const reminder = remindersOf(classId).find((one) => one.id === id)
    if (!reminder) throw new Error('没有这条提醒')
    return reminder
  }

  return {
    onDesk: (classId: number) =>
      remindersOf(classId).map(({ id, kind, title, content, time, weekdays }) => ({ id, kind, title, content, time, weekdays })),
    /** Returns its id. The class's PC asks for it within seconds. */
    add(reminder: Reminder, classId?: ClassId) {
      const id = next()
      remindersOf(classId).push({ kind: 'scheduledBroadcasts', time: chinaClock(now() + 60_000), ...reminder, id })
      changed(classId)
      return id
    },
    remove(id: number, classId?: ClassId) {
      const all = remindersOf(classId)
      all.splice(all.indexOf(find(id, classId)), 1)
      changed(classId)
    },
    /** The school sends its scheduled broadcasts by itself too. Returns the message's id. */
    sendCopy(id: number, classId?: ClassId) {
      const { title, content, displayMode } = find(id, classId)
      const mode = displayMode as 'banner' | undefined
      return broadcasts.send({ classId, title, content, displayMode: mode ?? 'banner', scheduledBroadcastId: id })
    },
  }
}
