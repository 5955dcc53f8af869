import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { fields, firstText, isTrue, list, number } from '../../desktop/shared/read'
import type { ReceiptAnswer } from '../shared/channels'
import { readPoints, readProgress, readScan, readSession } from '../shared/receipts'

import { refusedAnswer } from './checked-request'

type SchoolRequest = Parameters<Connection['request']>[0]

/** How the page asks the school about homework that is handed in by its code. */
export function receiptChannels({ channels, senders }: Pick<Core, 'channels' | 'senders'>, { request }: Pick<Connection, 'request'>): void {
  const isHomeworkPage = senders.page('homework')

  async function ask<Found extends object>(
    wanted: unknown,
    question: SchoolRequest,
    take: (data: unknown) => Found,
  ): Promise<ReceiptAnswer<Found>> {
    const answer = await request({ explicit: true, ...question, classId: firstText(wanted, 'classId') })
    return answer.success ? { success: true, ...take(answer.body.data) } : answer
  }

  const sessionPath = (wanted: unknown) => `/homework-receipts/sessions/${encodeURIComponent(firstText(wanted, 'sessionId'))}`
  const subjectOf = (wanted: unknown) => ({ classId: firstText(wanted, 'classId'), subject: firstText(wanted, 'subject') })
  const pointsOf = (wanted: unknown) => {
    const { isOn, value } = fields(fields(wanted).points)
    return { autoAddPoints: isTrue(isOn), value: number(value) || 0 }
  }

  channels.answer('fetch-homework-receipt-sessions', isHomeworkPage, (wanted) =>
    ask(wanted, { path: '/homework-receipts/sessions/today', query: subjectOf(wanted) }, (data) => {
      const [session] = list(data).map(readSession)
      return session?.id ? { session } : {}
    }),
  )
  channels.answer('create-homework-receipt-session', isHomeworkPage, async (wanted) => {
    const { autoAddPoints, value } = pointsOf(wanted)
    const own = subjectOf(wanted)
    const title = `[视频展台]${own.subject}作业查收`
    const body = { ...own, sourceType: 'desktop', title, autoAddPoints, pointsPerSubmit: String(value) }
    const failed = '服务端未返回创建成功状态。'
    const created = await ask(wanted, { method: 'POST', path: '/homework-receipts/sessions', body, failed }, (data) => ({
      id: firstText(data, 'id'),
    }))
    return created.success && !created.id ? refusedAnswer(failed) : created
  })
  channels.answer('fetch-homework-receipt-session-detail', isHomeworkPage, (wanted) =>
    ask(wanted, { path: sessionPath(wanted) }, readProgress),
  )
  channels.answer('scan-homework-receipt', isHomeworkPage, (wanted) => {
    const { autoAddPoints, value } = pointsOf(wanted)
    // The code is sent as it was read: blanks may belong to it.
    const body = { code: fields(wanted).code, scanType: 'qrcode', autoAddPoints, pointsValue: value }
    return ask(wanted, { method: 'POST', path: `${sessionPath(wanted)}/scan-with-points`, body, failed: '服务器错误' }, readScan)
  })
  channels.answer('close-homework-receipt-session', isHomeworkPage, (wanted) =>
    ask(wanted, { method: 'POST', path: `${sessionPath(wanted)}/close` }, () => ({})),
  )
  channels.answer('fetch-homework-missing-list', isHomeworkPage, (wanted) =>
    ask(wanted, { path: '/homework-assignments/missing/list', query: subjectOf(wanted) }, (data) => ({ points: readPoints(data) })),
  )
}
