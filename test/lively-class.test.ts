import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { chinaClock } from '../app/desktop/shared/china-time'
import { listWindows, setClock, type WindowReport } from '../browser-shell/control'
import { openClassroom } from './classroom'
import { openSettings } from './main-window'
import { SLIDES } from './programs/foreground'
import { remindersKept } from './reminders'

const MINUTE = 60_000
const WIDGETS = ['exam-countdown-floating', 'course-display-unified', 'leave-attendance-floating', 'ai-floating-icon']
const QUESTION = 'scheduled-attendance'

const overlap = ({ bounds: one }: WindowReport, { bounds: other }: WindowReport) =>
  one.x < other.x + other.width && other.x < one.x + one.width && one.y < other.y + other.height && other.y < one.y + one.height

// Everything is switched on, and much of it falls due at once: three reminders, the roll, a lesson with slides, a notice.
test('in a lively class all that is due is seen, one after another, and nothing gets in the way of the lesson', async () => {
  const room = await openClassroom({ loggedIn: true, windows: true, args: ['--show-main-window'] })
  const { school } = room
  await school.connected()

  let passed = 0
  const now = () => Date.now() + passed
  const start = Math.ceil(now() / MINUTE + 2.5) * MINUTE
  for (const displayMode of ['banner', 'popup', 'fullscreen'])
    school.reminders.add({ title: '课前准备', content: `请准备好文具（${displayMode}）`, time: chinaClock(start), displayMode })
  school.timetable.beginLesson(Math.round((start + 3 * MINUTE - now()) / MINUTE))
  const roll = { enabled: true, time: chinaClock(start + 2 * MINUTE), days: [1, 2, 3, 4, 5, 6, 7] }
  const settings = await openSettings(room, '考勤与卫生', '考勤计划')
  await settings.evaluate((afternoon) => desktop.ask('attendance-confirmation-settings-save', { plans: { afternoon } }), roll)
  await remindersKept(room, '（fullscreen）')
  await room.restart({
    enableCourseDisplay: true,
    enableAiFloat: true,
    enableExamCountdown: true,
    enableLeaveAttendance: true,
    mainWindowManualExpandOnlyEnabled: false,
  })
  await school.connected()
  // Nothing happens before this moment, so the clock goes to it at once.
  passed = Math.max(0, start - MINUTE / 4 - Date.now())
  await setClock(room.client.process, passed)

  const slides = join(room.userData, '..', SLIDES)
  let areSlidesOn = false
  const seen = new Set<string>()
  /** What is wrong on the screen now. */
  async function look(): Promise<string[]> {
    const shown = (await listWindows(room.client.process)).filter(({ visible, minimized }) => visible && !minimized)
    for (const { page } of shown) seen.add(page)
    const question = shown.find(({ page }) => page === QUESTION)
    const hasWidgets = shown.some(({ page }) => WIDGETS.includes(page))
    const messages = shown.filter(({ page }) => page === 'popup' || page === 'banner')
    const faults = {
      'widgets lie on the question': question && hasWidgets,
      'a message lies on the question': question && messages.some((message) => overlap(message, question)),
      'something lies on the slides': areSlidesOn && (question || hasWidgets),
      'the slides have lost the keyboard': areSlidesOn && shown.some(({ focused }) => focused),
    }
    return Object.entries(faults).flatMap(([fault, isSeen]) => (isSeen ? [fault] : []))
  }

  /** Lets time go by, and looks at the whole screen again and again. */
  async function until(moment: number) {
    let before: string[] = []
    while (now() < moment) {
      await room.letPass(2500)
      passed += 2500
      const faults = await look()
      // Windows have a moment to make room for each other.
      const lasting = faults.filter((fault) => before.includes(fault))
      assert.deepEqual(lasting, [], chinaClock(now()))
      before = faults
    }
  }

  await until(start + MINUTE)
  assert.deepEqual(
    ['banner', 'popup', 'fullscreen'].filter((page) => !seen.has(page)),
    [],
  )
  await until(start + 2.5 * MINUTE)
  assert.ok(seen.has(QUESTION))
  for (const page of ['banner', 'popup', 'fullscreen']) {
    await (await room.page(page)).evaluate(() => window.close())
    await room.gone(page)
  }

  writeFileSync(slides, '')
  await room.gone(QUESTION)
  areSlidesOn = true
  await until(start + 4 * MINUTE)
  school.broadcasts.send({ displayMode: 'fullscreen', content: '请各班准备放学', popupDuration: 90 })
  const notice = await room.page('fullscreen')
  await notice.getByText('请各班准备放学').waitFor()
  await until(start + 4.5 * MINUTE)

  // The question comes once the notice has gone, and leaves the class all of its time.
  areSlidesOn = false
  rmSync(slides)
  await until(start + 5 * MINUTE)
  assert.equal(await room.screen.locator(`iframe[data-page="${QUESTION}"]`).count(), 0)
  await until(start + 6.5 * MINUTE)
  await (await room.page(QUESTION)).getByText('距默认全勤还有').waitFor()
  const confirmed = () => school.attendanceConfirmation.onDesk(school.classId).map(({ source }) => source)
  assert.deepEqual(confirmed(), [])
  await room.letPass(3 * MINUTE, () => confirmed().length > 0)
  await school.waitFor(() => confirmed().length > 0, 'the roll')
  assert.deepEqual(confirmed(), ['timeout_default'])
})
