import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaClock } from '../app/desktop/shared/china-time'
import { setClock } from '../browser-shell/control'
import { openClassroom } from './classroom'
import { remindersKept } from './reminders'
import type { Room } from './room'

const MINUTE = 60_000
const REMINDER = { title: '眼保健操', content: '请坐正，开始做眼保健操。' }

/**
 * Chooses a minute that is far enough away for the test to be ready. `time` is that minute as the school writes it; `setBefore`
 * sets the PC's clock to shortly before it.
 */
function soon() {
  const due = Math.ceil(Date.now() / MINUTE + 3) * MINUTE
  return { time: chinaClock(due), setBefore: (room: Room, ms: number) => setClock(room.client.process, due - ms - Date.now()) }
}

test('a reminder of the school plays at its minute without the school, which does not repeat it', async () => {
  const room = await openClassroom({ loggedIn: true })
  const { school } = room
  const { time, setBefore } = soon()
  await school.connected()
  const id = school.reminders.add({ ...REMINDER, time })
  await remindersKept(room, REMINDER.title)
  await school.stop()
  await setBefore(room, 1000)
  const banner = await room.page('banner')
  await banner.getByText(REMINDER.content).waitFor()
  await banner.getByRole('button', { name: '关闭', exact: true }).click()
  await room.gone('banner')

  const missed = school.reminders.sendCopy(id)
  await school.start()
  let isBack = false
  const back = school.connected().then(() => (isBack = true))
  await room.letPass(5 * MINUTE, () => isBack)
  await back
  for (const copy of [missed, school.reminders.sendCopy(id)]) {
    assert.equal((await school.broadcasts.acknowledged(copy)).status, 'received')
  }
  assert.equal(await room.screen.locator('iframe[data-page="banner"]').count(), 0)
  await room.restart()
  await school.connected()
  await setBefore(room, 1000)
  await room.letPass(MINUTE / 2)
  assert.equal(await room.screen.locator('iframe[data-page="banner"]').count(), 0)
})

test('a reminder waits for what a teacher sends, and goes when a teacher sends something', async () => {
  const room = await openClassroom({ loggedIn: true })
  const { school } = room
  const { time, setBefore } = soon()
  await school.connected()
  school.reminders.add({ ...REMINDER, time, displayMode: 'popup' })
  await remindersKept(room, REMINDER.title)
  school.broadcasts.send({ content: '请到操场集合' })
  const live = await room.page('banner')
  await setBefore(room, 500)
  await room.letPass(MINUTE / 6)
  assert.equal(await room.screen.locator('iframe[data-page="popup"]').count(), 0)
  await live.getByRole('button', { name: '关闭', exact: true }).click()
  await room.gone('banner')
  await room.letPass(MINUTE / 4)
  await (await room.page('popup')).getByText(REMINDER.content).waitFor()
  school.broadcasts.send({ content: '请回教室' })
  await (await room.page('banner')).getByText('请回教室').waitFor()
  await room.gone('popup')
})
