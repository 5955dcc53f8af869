import type { Core } from '../../desktop/main/core'
import type { Registrations } from '../../registration/main'

/** What pupils have done that the school keeps on record. */
export function createViolations({ channels, senders }: Core, { registrations }: { registrations: Registrations }): void {
  const submit = registrations.at('/student-violations', { what: '违纪记录', failed: '提交违纪记录失败' })
  channels.answer('submit-violation', senders.page('violations'), submit)
}
