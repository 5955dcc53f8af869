import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { chinaDate, chinaMoment } from '../app/desktop/shared/china-time'
import { passTime, setClock } from '../browser-shell/control'
import { startSchool } from '../school/school'
import { openClassroom } from './classroom'
import { AFTERNOON, planConfirmation } from './main-window'
import { SLIDES } from './programs/foreground'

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
