import type { ClassData } from '../../class-data/main'
import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { chinaDate } from '../../desktop/shared/china-time'
import { firstText, rows, text } from '../../desktop/shared/read'
import { queryHistory } from '../shared/missing-history'
import { createHomeworkMissingHistoryStore } from './homework-missing-history'
import { createMissingHomework } from './missing-homework'
import { receiptChannels } from './receipts'

/** Homework that is handed in, before the camera, and homework that is missing. */
export function createHomework(
  core: Core,
  { connection, classData }: { connection: Connection; classData: Pick<ClassData, 'on' | 'read' | 'sync'> },
): void {
  const { channels, senders, clock, quit } = core
  const isHomeworkPage = senders.page('homework')
  const history = createHomeworkMissingHistoryStore({ ...core, connection, classData })
  const missing = createMissingHomework({
    clock,
    connection,
    history,
    changed: () => void classData.sync({ scopes: ['student-homework'] }).catch((error) => console.warn('[homework]', error)),
  })

  channels.answer('submit-homework', isHomeworkPage, missing.submit)
  channels.answer('homework-missing-records', isHomeworkPage, missing.list)
  channels.answer('change-missing-homework', isHomeworkPage, missing.change)
  channels.answer('get-homework-history', isHomeworkPage, (filters) => {
    const own = text(connection.classId())
    if (!own) return { success: false, message: '请先登录并选择班级' }
    if (firstText(filters, 'classId') !== own) return { success: false, message: '班级已切换，请重新打开统计' }
    const found = queryHistory(history.records(), filters, chinaDate(clock.now()))
    return typeof found === 'string' ? { success: false, message: found } : { success: true, ...found }
  })
  receiptChannels(core, connection)

  classData.on('changed', (modules) => {
    if (!modules.includes('studentHomework')) return
    const { data, stale } = classData.read('studentHomework')
    if (data && !stale) history.syncOverdueSnapshot(rows(data))
  })
  quit.stopAtQuit(history.close)
}
