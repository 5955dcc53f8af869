import type { ClassData } from '../../class-data/main'
import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { chinaDate } from '../../desktop/shared/china-time'
import { failure } from '../../desktop/shared/outcome'
import { firstText, rows, text } from '../../desktop/shared/read'
import type { Registrations } from '../../registration/main'
import { queryHistory } from '../shared/missing-history'
import { createHomeworkMissingHistoryStore } from './homework-missing-history'
import { createMissingHomework } from './missing-homework'
import { receiptChannels } from './receipts'

const SYNC_AFTER_MS = 300

/** Homework that is handed in, in front of the camera, and homework that is missing. */
export function createHomework(
  core: Core,
  {
    connection,
    classData,
    registrations,
  }: { connection: Connection; classData: Pick<ClassData, 'on' | 'read' | 'sync'>; registrations: Registrations },
): void {
  const { channels, senders, clock, quit } = core
  const isHomeworkPage = senders.page('homework')
  const history = createHomeworkMissingHistoryStore({ ...core, connection, classData })
  let cancelSync = () => {}
  const missing = createMissingHomework({
    clock,
    connection,
    history,
    /** Reads the class's data again, once for all changes that come together. */
    changed() {
      cancelSync()
      cancelSync = clock.after(SYNC_AFTER_MS, () => {
        classData.sync({ scopes: ['student-homework'] }).catch((error) => console.warn('[homework]', error))
      })
    },
  })

  channels.answer('submit-homework', isHomeworkPage, (list, speaker) => {
    // Pupils who are registered already, perhaps by a press whose answer got lost, are not registered twice.
    const known = missing.list(list.entry)
    return registrations.registerList(list, speaker, {
      what: '未交作业',
      async register({ name, studentId }) {
        const answer = await known
        if (!answer.success) return answer
        const isRegistered = answer.records.some(({ status, student_id }) => status === 'overdue' && student_id === studentId)
        return isRegistered ? { success: true } : missing.submit({ ...list.entry, studentId, name })
      },
    })
  })
  channels.answer('homework-missing-records', isHomeworkPage, missing.list)
  channels.answer('change-missing-homework', isHomeworkPage, (list, speaker) =>
    registrations.registerList(list, speaker, {
      what: list.entry.action === 'cancel' ? '撤销误登记' : '补交作业',
      register: ({ studentId }) => missing.change({ ...list.entry, id: studentId }),
    }),
  )
  channels.answer('get-homework-history', isHomeworkPage, (filters) => {
    const own = text(connection.classId())
    if (!own) return failure('请先登录并选择班级')
    if (firstText(filters, 'classId') !== own) return failure('班级已切换，请重新打开统计')
    const found = queryHistory(history.records(), filters, chinaDate(connection.schoolTime()))
    return typeof found === 'string' ? failure(found) : { success: true, ...found }
  })
  receiptChannels(core, connection)

  classData.on('changed', (modules) => {
    if (!modules.includes('studentHomework')) return
    const { data, stale } = classData.read('studentHomework')
    if (data && !stale) history.syncOverdueSnapshot(rows(data))
  })
  quit.stopAtQuit(history.close)
}
