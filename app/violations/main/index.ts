import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'

/** What pupils have done that the school keeps on record. */
export function createViolations({ channels, senders }: Core, { connection }: { connection: Pick<Connection, 'register'> }): void {
  channels.answer('submit-violation', senders.page('violations'), (record) =>
    connection.register('/student-violations', record, '提交违纪记录失败'),
  )
}
