import assert from 'node:assert/strict'
import { test } from 'node:test'
import { crashPage, listWindows } from '../browser-shell/control'
import { MEDIA } from '../school/media-list'
import { openClassroom } from './classroom'
import { openClassTool, planConfirmation } from './main-window'
import { connectDevices, openConsole, QUESTION } from './quiz-devices'
import { READY, type Room } from './room'

const MINUTE = 60_000

/** The page that a touch in the middle of a window meets, once everything has come forward that wants to. */
async function inSight(room: Room, page: string) {
  await room.letPass(2500)
  const { bounds } = (await listWindows(room.client.process)).find((window) => window.page === page) ?? assert.fail(`no ${page}`)
  const [x, y] = [bounds.x + bounds.width / 2, bounds.y + bounds.height / 2]
  return room.screen.evaluate(([x = 0, y = 0]) => (document.elementFromPoint(x, y) as HTMLElement).dataset.page, [x, y])
}

async function answerPhone(room: Room) {
  room.school.voiceCall.ring()
  const phone = await room.page('voice-call')
  await phone.locator(READY).getByRole('button', { name: '接听' }).click()
  return phone
}

test('the question who is there stays in front of a countdown that fills the screen, even if somebody touches that', async () => {
  const room = await openClassroom({ loggedIn: true, windows: true, args: ['--show-main-window'] })
  await room.school.connected()
  const { comes } = await planConfirmation(room, { tab: '考勤计划', label: '下午考勤', save: '保存考勤设置', saved: '考勤设置已保存。' })
  await (await room.page('dashboard-shell')).evaluate(() => desktop.tell('open-exam-countdown-fullscreen'))
  const countdown = await room.page('exam-countdown-fullscreen')
  await countdown.locator(READY).waitFor()
  await comes()
  await (await room.page('scheduled-attendance')).getByText('距默认全勤还有').waitFor()
  await room.screen.mouse.click(300, 300)
  assert.equal(await inSight(room, 'scheduled-attendance'), 'scheduled-attendance')
  const confirmed = () => room.school.attendanceConfirmation.onDesk(room.school.classId).map(({ source }) => source)
  await room.letPass(4 * MINUTE, () => confirmed().length > 0)
  assert.deepEqual(confirmed(), ['timeout_default'])
})

for (const first of ['film', 'question'])
  test(`a film that has had its time waits behind the question who is there, though the ${first} was there first`, async () => {
    const room = await openClassroom({ loggedIn: true, windows: true, args: ['--show-main-window'] })
    await room.school.connected()
    const { comes } = await planConfirmation(room, { tab: '考勤计划', label: '下午考勤', save: '保存考勤设置', saved: '考勤设置已保存。' })
    if (first === 'question') await comes()
    room.school.broadcasts.send({ displayMode: 'fullscreen', messageType: 'file', ...MEDIA.film, popupDuration: 30 })
    const page = await room.page('fullscreen')
    await page.locator('video').evaluate((film: HTMLVideoElement) => Object.assign(film, { loop: true }))
    await page.locator('.goes-on').waitFor()
    const isPaused = (is: boolean) => page.waitForFunction((is) => document.querySelector('video')?.paused === is, is)
    if (first === 'film') await comes()
    else await room.letPass(35_000)
    const question = await room.page('scheduled-attendance')
    await question.getByText('距默认全勤还有').waitFor()
    await room.screen.mouse.click(40, 500)
    assert.equal(await inSight(room, 'scheduled-attendance'), 'scheduled-attendance')
    await isPaused(true)
    await question.locator(READY).getByRole('button', { name: '是，已经到齐' }).click()
    // What became of it still stands there.
    await question.getByRole('button', { name: '完成，关闭窗口' }).waitFor()
    await isPaused(false)
  })

test('a teacher’s quiz comes in front of a film, which goes on after it, and a question in front of its last picture', async () => {
  const room = await openClassroom({ loggedIn: true })
  const { school } = room
  await school.connected()
  school.broadcasts.send({ displayMode: 'fullscreen', messageType: 'file', ...MEDIA.film })
  const page = await room.page('fullscreen')
  const loop = (does: boolean) => page.locator('video').evaluate((film: HTMLVideoElement, loop) => Object.assign(film, { loop }), does)
  await loop(true)
  const isPaused = (is: boolean) => page.waitForFunction((is) => document.querySelector('video')?.paused === is, is)
  await page.locator('.goes-on').waitFor()
  school.screenQuiz.start([0, 1])
  await room.page('quiz-tabs')
  await isPaused(true)
  assert.equal(await inSight(room, 'quiz-tabs'), 'quiz-tabs')
  // Nobody closes the quiz's page.
  school.questions.end()
  await isPaused(false)
  assert.equal(await inSight(room, 'fullscreen'), 'fullscreen')
  await loop(false)
  await page.locator('body:not(.goes-on)').waitFor()
  school.questions.send('分数练习', [0], { displayDurationSeconds: 60 })
  await (await room.page('question-display')).getByText('看图').first().waitFor()
  assert.equal(await inSight(room, 'question-display'), 'question-display')
})

test('a film waits behind a question that devices answer, and is back as soon as nobody looks at the answers any more', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  await room.school.connected()
  const quiz = await openConsole(room)
  await connectDevices(room, quiz, 1)
  room.school.broadcasts.send({ displayMode: 'fullscreen', messageType: 'file', ...MEDIA.film })
  await (await room.page('fullscreen')).locator('.goes-on').waitFor()
  await quiz.control('start', QUESTION)
  assert.equal(await inSight(room, 'quiz-full'), 'quiz-full')
  await quiz.control('stop')
  assert.equal(await inSight(room, 'quiz-full'), 'quiz-full')
  const taskbar = room.screen.getByRole('button', { name: '无线作答' })
  for (const seen of ['fullscreen', 'quiz-full']) {
    await taskbar.dispatchEvent('click')
    await quiz.page.waitForFunction((is) => document.hidden === is, seen === 'fullscreen')
    assert.equal(await inSight(room, seen), seen)
  }
  await quiz.ask('wireless-quiz-window', { action: 'close' })
  await room.gone('quiz-full')
  assert.equal(await inSight(room, 'fullscreen'), 'fullscreen')
})

test('a popup and a banner stay in front of a message that fills the screen, even if somebody touches that', async () => {
  const room = await openClassroom({ loggedIn: true })
  await room.school.connected()
  for (const displayMode of ['fullscreen', 'popup', 'banner'] as const) {
    room.school.broadcasts.send({ displayMode, content: '请到操场集合', popupDuration: 600 })
    await (await room.page(displayMode)).locator(READY).getByText('请到操场集合').waitFor()
  }
  await room.letPass(2500)
  await room.screen.mouse.click(300, 600)
  assert.deepEqual([await inSight(room, 'popup'), await inSight(room, 'banner')], ['popup', 'banner'])
})

test('a question begins below a banner, and has its room back afterwards', async () => {
  const room = await openClassroom({ loggedIn: true, size: { width: 1366, height: 768 } })
  await room.school.connected()
  room.school.questions.send('分数练习', [0])
  let question = await room.page('question-display')
  const topOf = async () => (await question.getByText('看图').first().boundingBox())?.y ?? 0
  await question.locator(READY).getByText('看图').first().waitFor()
  const before = await topOf()
  room.school.broadcasts.send({ content: '请到操场集合' })
  const banner = await room.page('banner')
  await banner.locator(READY).getByText('请到操场集合').waitFor()
  await room.letPass(2500)
  const { bounds } = (await listWindows(room.client.process)).find(({ page }) => page === 'banner') ?? assert.fail()
  assert.ok((await topOf()) >= bounds.height)
  await crashPage(room.client.process, 'question-display')
  await room.letPass(5000)
  question = await room.page('question-display')
  await question.locator(READY).getByText('看图').first().waitFor()
  await room.letPass(2500)
  assert.ok((await topOf()) >= bounds.height)
  // Somebody drags the banner to the lower edge.
  await room.screen.mouse.move(600, 10)
  await room.screen.mouse.down()
  await room.screen.mouse.move(600, 700, { steps: 5 })
  await room.screen.mouse.up()
  await room.letPass(2500)
  assert.equal(await topOf(), before)
  await banner.locator(READY).getByRole('button', { name: '关闭', exact: true }).click()
  await room.gone('banner')
  await room.letPass(2500)
  assert.equal(await topOf(), before)
})

test('after a lock the class has the question again that it was working on, and not the session behind it', async () => {
  const room = await openClassroom({ loggedIn: true, windows: true, args: ['--show-main-window'] })
  const { school } = room
  await school.connected()
  await (await openClassTool(room, '自习', '课堂应用')).getByRole('button', { name: '开始自习' }).click()
  await (await room.page('classroom-mode')).locator(READY).waitFor()
  school.questions.send('分数练习', [0, 1, 2])
  await (await room.page('question-display')).locator(READY).getByText('第 1 / 3 题').first().waitFor()
  // By then the session has noticed that it fills the screen.
  await room.letPass(5000)
  await school.broadcasts.acknowledged(school.remoteControl.lock('123456'))
  assert.equal(await inSight(room, 'app-lock'), 'app-lock')
  await school.broadcasts.acknowledged(school.remoteControl.unlock())
  await room.gone('app-lock')
  assert.equal(await inSight(room, 'question-display'), 'question-display')
  assert.equal((await listWindows(room.client.process)).find(({ focused }) => focused)?.page, 'question-display')
})

test('a phone that rings leaves the buttons of a banner free', async () => {
  const room = await openClassroom({ loggedIn: true, size: { width: 1366, height: 768 } })
  await room.school.connected()
  room.school.broadcasts.send({ content: '请到操场集合' })
  const banner = await room.page('banner')
  await banner.locator(READY).getByText('请到操场集合').waitFor()
  await answerPhone(room)
  const [above, below] = ['banner', 'voice-call'].map((page) => room.screen.locator(`iframe[data-page="${page}"]`).boundingBox())
  assert.ok(Number((await below)?.y) >= Number((await above)?.height))
})

test('a call can be answered while the shutdown counts down, and is there again when a lock comes', async () => {
  const room = await openClassroom({ loggedIn: true, windows: true, size: { width: 1366, height: 768 } })
  const { school } = room
  await school.connected()
  await school.broadcasts.acknowledged(school.remoteControl.shutDown())
  const countdown = await room.page('remote-shutdown')
  await countdown.locator(READY).getByText('教室电脑即将关机').waitFor()
  school.voiceCall.ring()
  const phone = await room.page('voice-call')
  await countdown.waitForFunction(() => innerHeight < 200)
  // It makes room for a larger phone too, and lies on none of its words.
  await phone.locator(READY).getByRole('button', { name: '最大化' }).click()
  await room.letPass(2500)
  const places = await listWindows(room.client.process)
  assert.ok(places.some(({ page, bounds }) => page === 'remote-shutdown' && bounds.y > 600))
  await phone.locator(READY).getByRole('button', { name: '接听' }).click()
  await phone.getByRole('button', { name: '最小化' }).click()
  await countdown.waitForFunction(() => innerHeight > 200)
  await countdown.locator(READY).getByRole('button', { name: '取消关机' }).click()
  await room.gone('remote-shutdown')
  await school.broadcasts.acknowledged(school.remoteControl.lock('123456'))
  await room.page('app-lock')
  assert.equal(await inSight(room, 'voice-call'), 'voice-call')
})

test('messages that came during a call are still there to be read after it', async () => {
  const room = await openClassroom({ windows: true, loggedIn: true, size: { width: 1366, height: 768 } })
  const { school } = room
  await school.connected()
  const phone = await answerPhone(room)
  await phone.locator(READY).getByRole('button', { name: '最大化' }).click()
  for (const displayMode of ['fullscreen', 'popup', 'banner'] as const) {
    school.broadcasts.send({ displayMode, content: '请班长来办公室', popupDuration: 10 })
    await (await room.page(displayMode)).getByText('请班长来办公室').waitFor()
  }
  await room.letPass(30_000)
  school.broadcasts.send({ content: '请关好门窗', popupDuration: 10 })
  await room.letPass(2500)
  await phone.getByRole('button', { name: '最小化' }).click()
  await room.letPass(2500)
  await (await room.page('banner')).getByText('请班长来办公室').waitFor()
  assert.deepEqual([await inSight(room, 'popup'), await inSight(room, 'fullscreen')], ['popup', 'fullscreen'])
  await room.letPass(10_000)
  await room.gone('popup')
  await room.gone('fullscreen')
  await (await room.page('banner')).getByText('请关好门窗').waitFor()
})

test('a message that nobody could read behind the phone comes again after a restart, unless somebody has closed it', async () => {
  const room = await openClassroom({ windows: true, loggedIn: true, size: { width: 1366, height: 768 } })
  const { school } = room
  await school.connected()
  await answerPhone(room)
  school.broadcasts.send({ displayMode: 'fullscreen', content: '请到操场集合' })
  const note = { displayMode: 'head_teacher_message_fullscreen', source: 'head_teacher_message' } as const
  const kept = school.broadcasts.send({ ...note, content: '今天风大，多穿一件' })
  await (await room.page('fullscreen')).locator(READY).press('Escape')
  await (await room.page('daily-safety-display')).getByText('今天风大').waitFor()
  await school.broadcasts.acknowledged(kept)
  await room.letPass(5000)

  await room.restart()
  await (await room.page('daily-safety-display')).locator(READY).getByText('今天风大').press('Escape')
  await room.gone('daily-safety-display')
  await room.letPass(2500)
  assert.ok((await listWindows(room.client.process)).every(({ page }) => page !== 'fullscreen'))
})

test('a message goes after its time although nobody closes the news that the PC has not shut down', async () => {
  const room = await openClassroom({ windows: true, loggedIn: true, size: { width: 1366, height: 768 } })
  const { school } = room
  await school.connected()
  await school.broadcasts.acknowledged(school.remoteControl.shutDown())
  const card = await room.page('remote-shutdown')
  await room.letPass(5.5 * MINUTE)
  await card.getByText('电脑没有关机').waitFor()
  school.broadcasts.send({ displayMode: 'popup', content: '请班长和各组组长来办公室领作业本', popupDuration: 10 })
  await (await room.page('popup')).getByText('请班长').waitFor()
  await room.letPass(15_000)
  await room.gone('popup')
})
