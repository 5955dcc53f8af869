import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaClock } from '../app/desktop/shared/china-time'
import { openClassroom } from './classroom'
import { openSettings } from './main-window'
import { READY, type Room } from './room'

const MINUTE = 60_000

/** Has a plan begin with the next minute, on any day. */
async function plan(room: Room, { tab, label, save }: { tab: string; label: string; save: string }) {
  const settings = await openSettings(room, '考勤与卫生', tab)
  const [hour = '', minute = ''] = chinaClock((await settings.evaluate(() => Date.now())) + MINUTE).split(':')
  const own = settings.getByRole('region', { name: label })
  await own.getByRole('switch').check()
  await own.getByRole('combobox', { name: '小时' }).selectOption(hour)
  await own.getByRole('combobox', { name: '分钟' }).selectOption(minute)
  for (const name of ['周六', '周日']) await own.getByRole('button', { name }).click()
  await settings.getByRole('button', { name: save }).click()
  return settings
}

test('the class is asked at its minute who is there, and all count as present when nobody answers', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  await room.school.connected()
  const settings = await plan(room, { tab: '考勤计划', label: '下午考勤', save: '保存考勤设置' })
  await settings.getByText('考勤设置已保存。').waitFor()

  await room.letPass(MINUTE)
  const popup = await room.page('scheduled-attendance')
  await popup.getByText('除已登记异常外，其余同学都到齐了吗？').waitFor()
  await popup.getByText('距默认全勤还有').waitFor()
  const confirmed = () => room.school.attendanceConfirmation.onDesk(room.school.classId)
  await room.letPass(4 * MINUTE, () => confirmed().length > 0)
  await popup.getByText('出勤45人（其中迟到0人），请假1人，缺勤0人。').waitFor()
  assert.deepEqual(
    confirmed().map(({ session, source }) => [session, source]),
    [['afternoon', 'timeout_default']],
  )
})

test('what is marked without the school outlasts a restart and reaches it later, once', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  const { school } = room
  await school.connected()
  await plan(room, { tab: '考勤计划', label: '上午考勤', save: '保存考勤设置' }).then((settings) =>
    settings.getByText('考勤设置已保存。').waitFor(),
  )
  await school.stop()
  await room.letPass(MINUTE)
  let popup = await room.page('scheduled-attendance')
  await popup.locator(READY).getByRole('button', { name: '否，还有未到' }).click()
  await popup.locator(READY).getByRole('button', { name: '座位9号 周若曦 出勤' }).click()
  await popup.getByRole('button', { name: '缺勤', exact: true }).click()
  await popup.getByText('座位9号 · 缺勤').waitFor()

  await room.restart()
  popup = await room.page('scheduled-attendance')
  await popup.getByText('座位9号 · 缺勤').waitFor()
  await popup.locator(READY).getByRole('button', { name: '座位46号 丁诺 出勤' }).click()
  await popup.getByRole('button', { name: '请假', exact: true }).click()
  await popup.getByRole('button', { name: '按天' }).click()
  await popup.getByRole('button', { name: '3天' }).click()
  await popup.getByRole('button', { name: '确认请假时长' }).click()
  await popup.getByRole('button', { name: '确认提交' }).click()
  await popup.getByText('已保存，等待同步').waitFor()

  await school.start()
  const confirmed = () => school.attendanceConfirmation.onDesk(school.classId)
  await room.letPass(3 * MINUTE)
  assert.deepEqual(
    confirmed().map(({ source, summary }) => [source, summary]),
    [['manual_exceptions', { present: 43, late: 0, leave: 2, absent: 1 }]],
  )
  await popup.locator(READY).getByRole('button', { name: '完成，关闭窗口' }).click()
  await room.gone('scheduled-attendance')
})
