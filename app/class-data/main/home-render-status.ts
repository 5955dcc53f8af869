import { join } from 'node:path'
import type { Channels } from '../../desktop/main/channels'
import type { Clock } from '../../desktop/main/clock'
import { writeJson } from '../../desktop/main/files'
import type { Senders } from '../../desktop/main/senders'
import { between, fields, number, text } from '../../desktop/shared/read'

/** Writes down what the welcome page shows, for whoever sets up a PC from afar. */
export function homeRenderStatus({
  channels,
  senders,
  clock,
  userData,
  accepts,
}: {
  channels: Channels
  senders: Senders
  clock: Clock
  userData: string
  accepts: (record: object) => boolean
}): void {
  let written = ''
  const count = (value: unknown, most: number) => between(number(value) || 0, 0, most)

  channels.hear('v3-home-render-status', senders.page('welcome'), (said) => {
    const { classId, day, coursesReady, courseRows, dutyNames } = fields(said)
    if (!text(classId) || !accepts({ classId })) return
    const status = {
      day: text(day),
      coursesReady: coursesReady === true,
      courseRows: count(courseRows, 200),
      dutyNames: count(dutyNames, 500),
    }
    const now = JSON.stringify(status)
    if (now === written) return
    writeJson(join(userData, 'v3-home-render-status.json'), { ...status, updatedAt: new Date(clock.now()).toISOString() })
    written = now
  })
}
