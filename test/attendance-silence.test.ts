import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { chinaDate, chinaMoment } from '../app/desktop/shared/china-time'
import { passTime, setClock } from '../browser-shell/control'
import { startSchool } from '../school/school'
import { openClassroom } from './classroom'
import { AFTERNOON, EVENING_CLEANING, openSettings, planConfirmation } from './main-window'
import { SLIDES } from './programs/foreground'
import { READY } from './room'

const MINUTE = 60_000

for (const [clock, then] of [
  ['08:15', 'but in the next lesson'],
  ['08:15', 'but in the next break'],
  ['10:25', 'nor at noon'],
  ['12:30', 'nor after the last lesson'],
] as const)
  test(`a question that slides have moved into a break takes no silence there for an answer, ${then}`, async (context) => {
    const ahead = chinaMoment(chinaDate(Date.now()), clock) - Date.now()
    const school = await startSchool({ now: () => Date.now() + ahead })
    context.after(() => school.stop())
    const room = await openClassroom({ school, loggedIn: true, windows: true, args: ['--show-main-window'] })
    await setClock(room.client.process, ahead)
    const confirmed = () => school.attendanceConfirmation.onDesk(school.classId).map(({ source }) => source)
    const asks = async () => (await room.page('scheduled-attendance')).getByText('现在不会自动登记，请选择').waitFor()
    await school.connected()
    school.timetable.beginLesson()
    await planConfirmation(room, AFTERNOON)
    const slides = join(room.userData, '..', SLIDES)
    writeFileSync(slides, '')
    await room.letPass(2 * MINUTE)
    await passTime(room.client.process, 10 * MINUTE)
    assert.equal(await room.screen.locator('iframe[data-page="scheduled-attendance"]').count(), 0)
    // The break lasts for ten minutes.
    school.timetable.endLesson(11)
    if (then.endsWith('next lesson')) rmSync(slides)
    await room.letPass(2 * MINUTE)
    await asks()
    await room.letPass(3.5 * MINUTE)
    assert.deepEqual(confirmed(), [])
    if (!then.endsWith('next lesson')) {
      await room.letPass(5 * MINUTE)
      await room.gone('scheduled-attendance')
      await passTime(room.client.process, 38 * MINUTE)
    }
    await room.letPass(7 * MINUTE, () => confirmed().length > 0)
    assert.deepEqual(confirmed(), then.startsWith('but') ? ['timeout_default'] : [])
    if (then.startsWith('nor')) await asks()
  })

test('a sheet that a child has left in the morning goes at noon, once nobody is at work on it, and 设置中心 says so', async (context) => {
  let ahead = chinaMoment(chinaDate(Date.now()), '07:38') - Date.now()
  const school = await startSchool({ now: () => Date.now() + ahead })
  context.after(() => school.stop())
  const room = await openClassroom({ school, loggedIn: true, args: ['--show-main-window'] })
  await setClock(room.client.process, ahead)
  await school.connected()
  await planConfirmation(room, { ...EVENING_CLEANING, label: '早间打扫' })
  const { comes } = await planConfirmation(room, { ...AFTERNOON, label: '上午考勤' })
  await comes()
  const sheet = await room.page('scheduled-attendance')
  await (await room.page('hygiene-confirmation')).locator(READY).waitFor()
  await sheet.locator(READY).getByRole('button', { name: '否，还有未到' }).click()
  await sheet.locator(READY).getByRole('button', { name: '座位41号 苏睿 出勤' }).click()
  await sheet.getByRole('button', { name: '缺勤', exact: true }).click()
  await sheet.getByRole('button', { name: '座位41号 苏睿 缺勤' }).waitFor()

  ahead = chinaMoment(chinaDate(Date.now()), '12:01') - Date.now()
  await setClock(room.client.process, ahead)
  await room.letPass(5000)
  // The morning's cleaning has ended long ago, too.
  await room.gone('hygiene-confirmation')
  await sheet.getByRole('button', { name: '座位9号 周若曦 出勤' }).click()
  await sheet.getByText('座位9号 周若曦').first().waitFor()
  // Whoever comes next to it would register somebody for the morning.
  await sheet.evaluate(() => {
    const now = performance.now.bind(performance)
    performance.now = () => now() + 600_000
    document.body.dispatchEvent(new Event('pointerdown', { bubbles: true }))
  })
  await room.gone('scheduled-attendance')
  const settings = await openSettings(room, '考勤与卫生', '完成记录')
  await settings.getByText('上午（苏睿缺勤），请核对是否已登记').waitFor()
})
