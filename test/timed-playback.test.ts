import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaClock } from '../app/desktop/shared/china-time'
import { openClassroom } from './classroom'
import type { Room } from './room'

const MINUTE = 60_000

/** Lets time pass until a window is there. */
const until = (room: Room, page: string) =>
  room.letPass(5 * MINUTE, () => room.screen.frames().some((frame) => frame.url().includes(`/${page}.html`)))

test('a reminder of the school plays at its minute without the school, and the school’s own copy does not repeat it', async () => {
  const room = await openClassroom({ loggedIn: true })
  const { school } = room
  await school.connected()
  const rulesAsked = () => school.received.requests.filter(({ path }) => path.endsWith('/local-recurring-rules')).length
  const id = school.reminders.add({ title: '眼保健操', content: '请坐正，开始做眼保健操。', time: chinaClock(Date.now() + 3 * MINUTE) })
  await room.letPass(MINUTE, () => rulesAsked() > 0)
  await school.stop()
  await until(room, 'banner')
  const banner = await room.page('banner')
  await banner.getByText('请坐正，开始做眼保健操。').waitFor()
  await room.screenshot('reminder')

  await school.start()
  let isBack = false
  const back = school.connected().then(() => (isBack = true))
  await room.letPass(5 * MINUTE, () => isBack)
  await back
  const copy = school.reminders.sendCopy(id)
  assert.equal((await school.broadcasts.acknowledged(copy)).status, 'received')
  await banner.getByRole('button', { name: '关闭', exact: true }).click()
  await room.gone('banner')
  await room.restart()
  await school.connected()
  await room.letPass(MINUTE)
  assert.equal(await room.screen.locator('iframe[data-page="banner"]').count(), 0)
})
