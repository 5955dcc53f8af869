import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { failure } from '../../desktop/shared/outcome'
import { fields, firstText } from '../../desktop/shared/read'
import { readOverview } from '../shared/collection'
import { createCollectionWindow } from './collection-window'

/** Forms that teachers send to the class, and what is filled in. */
export function createDataCollection(core: Core, { connection }: { connection: Connection }): void {
  const { channels, senders } = core

  channels.answer('get-data-collection', senders.page('data-collection-hub'), async (wanted) => {
    const classId = firstText(wanted, 'classId')
    const path = `/data-collection/desktop/class/${encodeURIComponent(classId)}/overview`
    const answer = await connection.request({ path, classId, explicit: true, failed: '加载失败' })
    return answer.success ? { success: true, data: readOverview(answer.body.data) } : failure(answer.message)
  })
  channels.answer('submit-data-collection', senders.page('data-collection-hub', 'data-collection'), (submission) =>
    connection.request({
      method: 'POST',
      path: '/data-collection/submit',
      body: submission,
      classId: firstText(submission, 'classId'),
      explicit: true,
      failed: '提交失败',
    }),
  )

  const window = createCollectionWindow(core)
  channels.hear('open-data-collection', senders.anyPage, (push) => window.open(fields(push)))
  connection.onLogin('left', window.close)
}
