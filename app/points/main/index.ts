import type { Broadcast } from '../../broadcast/main'
import type { ClassData } from '../../class-data/main'
import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import type { ClientStart } from '../../desktop/main/process'
import { fields, isFields, number } from '../../desktop/shared/read'
import type { Registrations } from '../../registration/main'
import { readPointPeriodStatistics, readPointsRows } from '../shared/points-statistics'
import { createClassReader } from './class-reader'
import { petChannels } from './pets'
import { createPointsTemplate } from './points-template'
import { createRankingWindow } from './ranking-window'
import { createRewards } from './rewards'

/** What pupils are praised and blamed for, and what they have of it: points, a place in the ranking, a pet that grows. */
export function createPoints(
  core: Core,
  {
    start,
    connection,
    classData,
    broadcast,
    registrations,
  }: {
    start: ClientStart
    connection: Connection
    classData: Pick<ClassData, 'called'>
    broadcast: Pick<Broadcast, 'deliverTo'>
    registrations: Registrations
  },
): void {
  const { channels, senders } = core
  const isPointsPage = senders.page('points')
  const readForClass = createClassReader(connection)

  channels.answer('submit-points', isPointsPage, registrations.at('/student-points', { what: '积分', failed: '提交失败' }))
  channels.answer('get-classroom-points-template', isPointsPage, createPointsTemplate({ connection, readForClass }))
  channels.answer('get-point-periods', isPointsPage, (wanted) => {
    const query = fields(fields(wanted).filters) as Record<string, string>
    const path = (classId: string) => `/point-periods/class/${classId}`
    return readForClass(wanted, { path, query, failed: '积分统计加载失败' }, (data) => readPointPeriodStatistics(data, classData.called()))
  })
  channels.answer('get-ranking-data', senders.page('ranking'), (wanted) => {
    const path = (classId: string) => `/student-points/ranking/${classId}`
    const query = { limit: number(fields(wanted).limit) || 20 }
    return readForClass(wanted, { path, query }, (data) => (isFields(data) ? readPointsRows(data.ranking, classData.called()) : undefined))
  })
  petChannels({ channels, isPointsPage, connection, classData, readForClass })

  const ranking = createRankingWindow(core)
  connection.onLogin('left', ranking.close)
  createRewards(core, { start, connection, classData, broadcast })
}
