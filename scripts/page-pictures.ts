import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Browser, Frame } from 'playwright-core'
import { chooseInTray } from '../browser-shell/control'
import { MEDIA } from '../school/media-list'
import { fullClasses, fullUntidyClasses } from '../school/sample'
import { startSchool } from '../school/school'
import { lay, playDocumentCamera } from '../test/document-camera'
import { EVENING_CLEANING, openClassTool, openSettings, planConfirmation } from '../test/main-window'
import { connectDevices, openConsole, QUESTION } from '../test/quiz-devices'
import { prepareRoom, READY, type Room } from '../test/room'

const FOLDER = 'dist/pictures'
const SIZES = [
  { width: 1366, height: 768 },
  { width: 1920, height: 1080 },
  { width: 3840, height: 2160 },
]
/** How high a picture is on the sheet. */
const THUMB = 150
const SHEET = { width: 3300, height: 1000 }
const SETTLED_MS = 1500
const MINUTE = 60_000

/** Whom the pages are taken for, by what their pictures' names begin with. */
const CLASSES = { '': fullClasses, '高一 ': fullUntidyClasses }

type Show = (room: Room) => unknown

const fromTray = (label: string) => (room: Room) => chooseInTray(room.client.process, label)
const tell = (name: string) => async (room: Room) => (await room.page('dashboard-shell')).evaluate((said) => desktop.tell(said), name)
/** Presses the handle at the screen's edge, and an entry of its menu. */
const fromEdge = (label: string) => async (room: Room) => {
  const edge = room.screen.locator('iframe[data-page="edge-shortcuts"]')
  await edge.first().contentFrame().getByRole('button').click()
  await edge.last().contentFrame().getByRole('button', { name: label }).click()
}
const press = async (room: Room, page: string, name: string) =>
  (await room.page(page)).locator(READY).getByRole('button', { name }).first().click()
const startReading = async (room: Room) => (await openClassTool(room, '早读', '课堂应用')).getByRole('button', { name: '开始早读' }).click()
const send = (message: object) => (room: Room) => room.school.broadcasts.send(message as never)
const LONG_NAME = '阿卜杜拉·买买提江'
const LONG_TEXT =
  '各位同学请注意，今天下午的大扫除改到明天下午第二节课后进行，请值日的同学带好抹布和水桶，其余同学按时放学，路上注意安全，不要在校门口停留。'

/** Asks sixty pupils with answer devices, most of whom press a key. */
const askDevices = async (room: Room, isOverSlides = false) => {
  const quiz = await openConsole(room)
  const devices = await connectDevices(room, quiz, 60)
  if (isOverSlides) await press(room, 'quiz-full', 'PPT 答题')
  await quiz.control('start', QUESTION)
  await room.school.answerDevices.report()
  await Promise.all(devices.slice(0, 55).map((device, index) => device.press(String((index % 4) + 1))))
  return quiz
}

/** Answers a quiz at the screen, as its first pupil does. */
const answerAtScreen = async (room: Room) => {
  room.school.screenQuiz.start([0, 1])
  const quiz = (await room.page('quiz-tabs')).frameLocator('#desktop-quiz').locator('html:not(.resting)')
  await quiz.getByRole('button', { name: /^B/ }).click()
  for (const digit of '101') await quiz.locator('.keys').getByText(digit, { exact: true }).click()
  await quiz.getByText('确认提交').click()
}

/** Has papers collected in the order of the seats, as far as the class's seat numbers allow that. */
const awaitPapers = (mode: string, begin: string) => async (room: Room) => {
  await playDocumentCamera(room)
  await tell('open-ai-grading')(room)
  const page = await room.page('ai-grading')
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  await press('更多设置')
  await page.getByLabel('收取方式').selectOption('seat')
  await press('完成')
  await press(mode)
  await page.getByText('预览中').waitFor()
  await press(begin)
  return page
}

/** Lays the first paper down. */
const collectPapers = (mode: string, begin: string) => async (room: Room) => {
  const page = await awaitPapers(mode, begin)(room)
  await page.getByText('请放上当前学生的作业').waitFor()
  await lay(page, 1)
  await page
    .getByRole('button', { name: /，(?!未提交)/ })
    .first()
    .waitFor()
  await lay(page, 0)
}

/** What comes up beside the main window: a page's name, what brings it, and whether it shows who is in the class or what it is taught. */
const WINDOWS: Record<string, { page: string; show: Show; ofClass?: true }> = {
  'banner short': { page: 'banner', show: send({ displayMode: 'banner', content: '请到操场集合' }) },
  'banner long': { page: 'banner', show: send({ displayMode: 'banner', content: LONG_TEXT }) },
  popup: { page: 'popup', show: send({ displayMode: 'popup', content: LONG_TEXT }) },
  fullscreen: { page: 'fullscreen', show: send({ displayMode: 'fullscreen', content: LONG_TEXT }) },
  reward: {
    page: 'student-points-reward',
    show: ({ school }) => school.rewards.celebrate(LONG_NAME, 5, { reason: '主动擦黑板', durationSeconds: 60, showRanking: true }),
  },
  'call of a teacher': { page: 'voice-call', show: ({ school }) => school.voiceCall.ring(LONG_NAME) },
  'call to a teacher': { page: 'voice-call', show: async (room) => press(room, 'dashboard-shell', '拨打老师') },
  'safety text': {
    page: 'daily-safety-display',
    show: send({ displayMode: 'daily_safety_fullscreen', source: 'daily_safety', content: LONG_TEXT }),
  },
  'popup with a picture': { page: 'popup', show: send({ displayMode: 'popup', messageType: 'file', ...MEDIA.pictures[0] }) },
  'popup with a voice': { page: 'popup', show: send({ displayMode: 'popup', messageType: 'audio', ...MEDIA.voice }) },
  picture: {
    page: 'image-viewer',
    show: async (room) => {
      room.school.broadcasts.send({ messageType: 'file', mediaUrl: '/uploads/avatars/li.png', fileName: '老师.png', fileType: 'image/png' })
      await press(room, 'banner', '打开文件')
    },
  },
  'answer to a message': {
    page: 'feedback',
    show: async (room) => {
      room.school.broadcasts.send({ content: '有人受伤吗？', needsConfirmation: true })
      await press(room, 'banner', '请点击收到并反馈情况')
    },
  },
  'to-do': {
    page: 'class-todo-floating',
    show: ({ school }) => school.todos.add({ title: '交回执', content: '放学前交到讲台。', feedbackRequired: true }),
  },
  form: {
    page: 'data-collection',
    show: async (room) => {
      const { classId, dataCollection } = room.school
      const push = { task: dataCollection.onDesk(classId).tasks[0], classInfo: { id: classId, name: '三年级二班' } }
      await (await room.page('dashboard-shell')).evaluate((said) => desktop.tell('open-data-collection', said), push)
    },
  },
  'cleaning records': {
    page: 'hygiene-records',
    ofClass: true,
    show: async (room) => {
      const settings = await openSettings(room, '考勤与卫生', '完成记录')
      await settings.getByRole('button', { name: '值日参与记录' }).click()
    },
  },
  'course card': {
    page: 'course-display-unified',
    ofClass: true,
    show: async (room) => {
      await room.restart({ enableCourseDisplay: true })
      await tell('minimize-to-floating')(room)
    },
  },
  ranking: { page: 'ranking', ofClass: true, show: tell('open-ranking') },
  question: { page: 'question-display', show: ({ school }) => school.questions.send('课堂练习', [0, 1, 2]) },
  'whole paper': { page: 'teacher-paper', show: ({ school }) => school.questions.sendPaper() },
  'question explained': {
    page: 'pushed-question-ai',
    show: async (room) => {
      room.school.questions.send('课堂练习', [0])
      await press(room, 'question-display', 'AI解题')
    },
  },
  'wireless quiz': { page: 'quiz-full', show: tell('open-quiz-esp32') },
  'quiz over slides': {
    page: 'wireless-quiz-presentation',
    show: async (room) => {
      await tell('open-quiz-esp32')(room)
      await press(room, 'quiz-full', 'PPT 答题')
    },
  },
  'wireless quiz under way': { page: 'quiz-full', ofClass: true, show: (room) => askDevices(room) },
  'wireless quiz with its answer': {
    page: 'quiz-full',
    ofClass: true,
    show: async (room) => {
      const quiz = await askDevices(room)
      await quiz.control('stop')
      await quiz.control('correct', { answer: 'B' })
    },
  },
  'quiz over slides under way': {
    page: 'wireless-quiz-presentation',
    ofClass: true,
    show: (room) => askDevices(room, true),
  },
  'screen quiz': { page: 'quiz-tabs', ofClass: true, show: ({ school }) => school.screenQuiz.start([0, 1]) },
  'screen quiz answered': { page: 'quiz-tabs', show: answerAtScreen },
  'screen quiz over': {
    page: 'quiz-tabs',
    show: async (room) => {
      await answerAtScreen(room)
      room.school.screenQuiz.end()
    },
  },
  'random call': { page: 'tray-random-call', ofClass: true, show: fromTray('随机点名') },
  'leave board': { page: 'leave-attendance-floating', ofClass: true, show: tell('open-leave-attendance-floating') },
  'exam countdown': { page: 'exam-countdown-floating', show: tell('open-exam-countdown') },
  'exam countdown on the whole screen': { page: 'exam-countdown-fullscreen', show: tell('open-exam-countdown-fullscreen') },
  'reading aloud soon': { page: 'classroom-preparation', show: startReading },
  'reading aloud': {
    page: 'classroom-mode',
    show: async (room) => {
      await startReading(room)
      await room.page('classroom-preparation')
      await room.letPass(MINUTE)
    },
  },
  'countdown of a lesson': { page: 'classroom-timer', show: fromEdge('课堂倒计时') },
  assistant: {
    page: 'dashboard-shell',
    show: async (room) => {
      const page = await openClassTool(room, 'AI助手', '课堂应用', 'AI 助手 - Tavrel')
      const answer = room.school.models.dictate()
      await page.getByLabel('问题').fill('三分之一和四分之一，哪个大？')
      await page.getByLabel('问题').press('Enter')
      answer.say(
        '把一个饼平均分成 3 份，每份是 $\\frac{1}{3}$；分成 4 份，每份是 $\\frac{1}{4}$。份数越多，每份越小，所以 $\\frac{1}{3}$ 大。',
      )
      answer.end()
    },
  },
  'part of the screen': {
    page: 'capture',
    show: async (room) =>
      (await openClassTool(room, 'AI助手', '课堂应用', 'AI 助手 - Tavrel')).getByRole('button', { name: '屏幕选题' }).click(),
  },
  'paper grading': { page: 'paper-grading-window', show: tell('open-ai-grading') },
  'papers awaited': { page: 'ai-grading', ofClass: true, show: awaitPapers('拍照收集', '启动拍照收集') },
  'papers collected': { page: 'ai-grading', show: collectPapers('拍照收集', '启动拍照收集') },
  'papers graded': { page: 'ai-grading', show: collectPapers('现场 AI 批改', '启动批改') },
  'attendance question': { page: 'scheduled-attendance', ofClass: true, show: fromEdge('手动考勤') },
  'cleaning question': {
    page: 'hygiene-confirmation',
    ofClass: true,
    show: async (room) => (await planConfirmation(room, EVENING_CLEANING)).comes(),
  },
  'smart attendance': {
    page: 'smart-attendance',
    ofClass: true,
    show: async (room) => (await room.page('dashboard-shell')).evaluate(() => desktop.ask('open-smart-attendance-manual')),
  },
  leaving: {
    page: 'exit-code',
    show: async (room) => {
      room.school.exitApproval.require({ requireForQuit: true })
      await chooseInTray(room.client.process, '退出程序')
    },
  },
  'on the way out': {
    page: 'exit-progress',
    show: async (room) => {
      room.school.delay('devices/exit-approval-settings', MINUTE)
      await chooseInTray(room.client.process, '退出程序')
    },
  },
  shutdown: { page: 'remote-shutdown', show: ({ school }) => school.remoteControl.shutDown() },
  'app lock': { page: 'app-lock', show: ({ school }) => school.remoteControl.lock('123456') },
}

/**
 * Takes every page that a class sees at three sizes of screen into `dist/pictures`, for a full class with the longest names
 * and for an untidy one, and makes one sheet of them, on which it is seen at a glance which page stands out. With a pattern,
 * only the windows whose names hold it.
 */
export async function takePagePictures(browser: Browser, pattern = ''): Promise<void> {
  rmSync(FOLDER, { recursive: true, force: true })
  const taken = await Promise.all(SIZES.map((size) => takeAll(browser, size, pattern)))
  // A page that could not be taken at one size still has its row, with the other sizes.
  const names = [...new Set(taken.flat())]
  const page = await browser.newPage({ viewport: SHEET })
  const pictures = (name: string) => SIZES.map(({ width }) => `<img src="${width}/${encodeURIComponent(name)}.png" height="${THUMB}">`)
  const cells = names.map((name) => `<figure>${pictures(name).join('')}<figcaption>${name}</figcaption></figure>`)
  const style = 'body{margin:8px;font:14px sans-serif}figure{display:inline-block;margin:4px}img{margin-right:2px;vertical-align:top}'
  writeFileSync(join(FOLDER, 'sheet.html'), `<!doctype html><meta charset="utf-8"><style>${style}</style>${cells.join('')}`)
  await page.goto(`file://${join(process.cwd(), FOLDER, 'sheet.html')}`)
  await page.screenshot({ path: join(FOLDER, 'sheet.png'), fullPage: true, timeout: 5 * MINUTE })
  await page.close()
  console.log(`${names.length} pages at ${SIZES.length} sizes: ${FOLDER}/sheet.png`)
  const unseen = readdirSync('dist/app/renderer')
    .filter((file) => file.endsWith('.html'))
    .map((file) => file.replace('.html', ''))
    .filter((name) => !seen.has(name))
  if (unseen.length && !pattern) console.log(`Not on it: ${unseen.join(', ')}`)
}

const seen = new Set<string>()

async function takeAll(browser: Browser, size: (typeof SIZES)[number], pattern: string): Promise<string[]> {
  const folder = join(FOLDER, String(size.width))
  mkdirSync(folder, { recursive: true })
  const names: string[] = []
  const take = async (room: Room, name: string) => {
    await wait(SETTLED_MS)
    for (const frame of room.screen.frames()) {
      seen.add(frame.url().replace(/\.html.*|.*\//g, ''))
      // Formulas leave their places free until they are set.
      await frame.waitForFunction(() => !document.querySelector('mjx-unset'))
    }
    await room.screen.screenshot({ path: join(folder, `${name}.png`) })
    names.push(name)
  }

  /** Takes one picture. If that fails, says so and lets the others be taken. */
  const attempt = async (name: string, run: () => Promise<void>) => {
    try {
      await run()
    } catch (error) {
      console.warn(`No picture of ${name} at ${size.width}:`, (error as Error).message.split('\n')[0])
    }
  }
  /** In a classroom of its own: questions, locks and other things outlast a restart. */
  const takeIn = (name: string, classes: ReturnType<typeof fullClasses>, options: object, run: (room: Room) => Promise<void>) =>
    attempt(name, async () => {
      const school = await startSchool({ classes })
      const room = await prepareRoom(browser, { ...options, size, school })
      try {
        await room.show()
        await run(room)
      } finally {
        await room.close()
        await school.stop()
      }
    })

  const loggedIn = { loggedIn: true, windows: true, args: ['--show-main-window'] }
  if (!pattern) {
    await takeIn('login', fullClasses(), {}, async (room) => {
      await room.page('login')
      await take(room, 'login')
    })
  }
  for (const [of, classes] of Object.entries(CLASSES)) {
    const mainWindow = `${of}主窗口`
    if (mainWindow.includes(pattern)) {
      await takeIn(mainWindow, classes(), loggedIn, async (room) => {
        await room.school.connected()
        await walkMainWindow(room, (name) => attempt(of + name, () => take(room, of + name)))
      })
    }
    for (const [name, { page, show, ofClass }] of Object.entries(WINDOWS)) {
      if (!(of + name).includes(pattern) || (of && !ofClass)) continue
      await takeIn(of + name, classes(), loggedIn, async (room) => {
        await room.school.connected()
        await room.page('dashboard-shell')
        await show(room)
        await room.screen
          .locator(`iframe[data-page="${page}"]`)
          .first()
          .waitFor({ timeout: MINUTE / 4 })
        await take(room, of + name)
      })
    }
  }
  return names
}

/** Opens every tool and every tab of the settings, as somebody would who presses one button after the other. */
async function walkMainWindow(room: Room, take: (name: string) => Promise<void>): Promise<void> {
  const shell = await room.page('dashboard-shell')
  const areas = shell.locator('#v3-primary').getByRole('button')
  for (let place = 0; place < (await areas.count()); place++) {
    const area = areas.nth(place)
    const name = (await area.innerText()).trim()
    if (['退出', '拨打老师', ''].includes(name)) continue
    await area.click()
    await wait(SETTLED_MS)
    if (name === '设置中心') await walkSettings(shell, take)
    else await eachTab(shell, name, take)
  }
}

async function walkSettings(shell: Frame, take: (name: string) => Promise<void>): Promise<void> {
  const frame = await (await shell.waitForSelector('iframe:not([inert])')).contentFrame()
  const categories = frame?.getByRole('tab')
  for (let place = 0; place < ((await categories?.count()) ?? 0); place++) {
    const category = categories?.nth(place)
    const name = (await category?.innerText())?.trim().split('\n')[0]
    await category?.click()
    await wait(SETTLED_MS)
    await eachTab(shell, `设置 ${name}`, take)
  }
}

async function eachTab(shell: Frame, area: string, take: (name: string) => Promise<void>): Promise<void> {
  const tabs = shell.getByRole('tab')
  const count = await tabs.count()
  if (!count) return take(area)
  for (let place = 0; place < count; place++) {
    const tab = tabs.nth(place)
    const name = (await tab.innerText()).trim()
    await tab.click()
    await take(`${area} ${name}`.replaceAll('/', '-'))
  }
}
