import assert from 'node:assert/strict'
import { existsSync, readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { listWindows, passTime } from '../browser-shell/control'
import type { Broadcast } from '../school/features/broadcasts'
import { startSchool } from '../school/school'
import { openClassroom } from './classroom'
import { READY } from './room'

/** What a teacher sends in one go: one message, or pictures that may share a window. */
interface Sending {
  /** Stands on the screen wherever one of its messages is shown. */
  sender: string
  messages: (Broadcast & { messageId: string })[]
  expiresAt: number
}

const MESSAGES = process.env.FULL_TESTS ? 500 : 100
const DISPLAYS = ['banner', 'popup', 'fullscreen', 'daily-safety-display']
const EXPIRED = 'Broadcast expired before display'

test(`${MESSAGES} messages through cut lines and restarts: each is shown once, and the school knows`, async (context) => {
  const seed = Number(process.env.BROADCAST_SEED) || Math.floor(Math.random() * 1e9)
  const random = createRandom(seed)
  // The school's clock goes with that of the class's PC, which need not wait for its seconds to pass.
  let ahead = 0
  const now = () => Date.now() + ahead
  const school = await startSchool({ now })
  context.after(() => school.stop())
  const room = await openClassroom({ loggedIn: true, school })
  const sent: Sending[] = []
  const messages: Sending['messages'] = []
  const shown = new Map<string, number>()
  let lastShown = 0
  let read = 0
  await room.screen.context().addInitScript(watchDisplay)
  // A small screen is painted fast.
  await room.screen.setViewportSize({ width: 640, height: 360 })
  await school.connected()

  /** Lets a second go by, once each open window shows its message and the school has answered. */
  async function passSecond() {
    while (school.received.requests.slice(-50).some(({ status }) => !status) || (await isOpening())) await wait(5)
    await passTime(room.client.process, 1000)
    ahead += 1000
    await readShown()
  }

  /** Whether a window that the client has opened does not show its message yet. */
  async function isOpening() {
    const open = (await listWindows(room.client.process)).filter(({ page }) => DISPLAYS.includes(page)).length
    return open > (await room.screen.evaluate(countShown, DISPLAYS))
  }

  async function readShown() {
    const all: [sender: string, messages: number][] = JSON.parse(await room.screen.evaluate(() => localStorage.getItem('shown') ?? '[]'))
    for (const [sender, messages] of all.slice(read)) {
      shown.set(sender, (shown.get(sender) ?? 0) + messages)
      lastShown = Date.now()
    }
    read = all.length
  }

  const isWaiting = ({ sender, messages, expiresAt }: Sending) => (shown.get(sender) ?? 0) < messages.length && expiresAt > now()

  async function untilAllWasShown() {
    lastShown = Date.now()
    for (let waiting = sent; waiting.length; waiting = waiting.filter(isWaiting)) {
      const names = waiting.map(({ sender, messages: [first] }) => `${sender} ${first?.messageType} ${first?.displayMode}`)
      assert.ok(Date.now() < lastShown + 60_000, `Seed ${seed}, never shown:\n${names.join('\n')}`)
      await passSecond()
    }
  }

  /** Whether the school is closed. Now and then, `misfortune` closes or opens it, or cuts the connection. */
  let isClosed = false
  async function misfortune() {
    const fate = random() * 100
    if (fate < 1) school.dropConnections()
    else if (fate < 2) school.fail('desktop/broadcast-catch-up', { times: 1 })
    else if (fate < (isClosed ? 12 : 2.5)) {
      await (isClosed ? school.start() : school.stop())
      isClosed = !isClosed
    }
  }

  for (const most of [MESSAGES / 3, (MESSAGES * 2) / 3, MESSAGES]) {
    if (sent.length) {
      await room.restart()
      ahead = 0
    }
    while (messages.length < most) {
      const sending = createSending(sent.length + 1, MESSAGES - messages.length, random, now)
      sent.push(sending)
      for (const message of sending.messages) {
        await misfortune()
        school.broadcasts.send(message)
        messages.push(message)
      }
      if (random() < 0.6) await passSecond()
    }
    if (isClosed) await school.start()
    isClosed = false
    await untilAllWasShown()
  }

  // Answers that are on their way when the line is cut are lost: the school sends such messages again.
  while (!school.online().length) await passSecond()
  const answersTo = ({ messageId }: Broadcast) => school.broadcasts.acknowledgements.filter((answer) => answer.messageId === messageId)
  for (const message of messages) if (!answersTo(message).length) school.broadcasts.send(message)
  await Promise.all(messages.map(({ messageId }) => school.broadcasts.acknowledged(messageId)))
  for (let seconds = 0; seconds < 3; seconds++) await passSecond()

  const wrong = sent.flatMap(({ sender, messages, expiresAt }) => {
    const times = shown.get(sender) ?? 0
    const answers = messages.flatMap(answersTo).map(({ status, errorMessage }) => errorMessage ?? status)
    const mayExpire = expiresAt < Number.POSITIVE_INFINITY
    const shownWell = times === messages.length || (mayExpire && times < messages.length)
    const answeredWell = answers.every((answer) => answer === 'received' || (mayExpire && answer === EXPIRED))
    return shownWell && answeredWell ? [] : [`${sender}: ${times} of ${messages.length} shown, answered ${answers}`]
  })
  assert.ok(!wrong.length, `Seed ${seed}:\n${wrong.join('\n')}`)
})

test('messages that the school was told are received come after a restart, even a power cut, unless the class has seen them', async () => {
  const room = await openClassroom({ loggedIn: true })
  await room.school.connected()
  const { send, acknowledged } = room.school.broadcasts
  // No popup ends by itself during the test.
  const sendPopup = (content: string) => acknowledged(send({ content, displayMode: 'popup', popupDuration: 600 }))
  const popup = room.screen.frameLocator('iframe[data-page="popup"]')
  const see = async (content: string) => {
    await popup.getByText(content).waitFor()
    // Its time has begun, so it counts as seen.
    await popup.getByText('后关闭').waitFor()
  }
  for (const content of ['第一条', '第二条', '第三条']) await sendPopup(content)
  await see('第一条')
  // Once this one is on the disk, so is what became of the earlier ones, which lie in the same file.
  await sendPopup('第四条')

  room.client.process.kill('SIGKILL')
  await room.client.ended
  await room.restart()
  await see('第二条')
  await room.restart()
  await see('第三条')
  await popup.locator(READY).press('Escape')
  await see('第四条')
})

test('a picture is seen on the full screen and kept on the desktop, whatever its name says', async () => {
  const room = await openClassroom({ loggedIn: true })
  await room.school.connected()
  room.school.broadcasts.send({ ...PICTURE, displayMode: 'fullscreen', fileName: '../../春游.svg' })
  await (await room.page('fullscreen')).getByRole('img', { name: '春游.svg' }).waitFor()
  // A new account may have no desktop folder yet.
  const desktop = join(dirname(room.userData), 'Desktop')
  while (!existsSync(join(desktop, '春游.svg'))) await wait(50)
  assert.deepEqual(readdirSync(desktop), ['春游.svg'])
})

const KINDS: Broadcast[] = [
  { displayMode: 'banner', messageType: 'text' },
  { displayMode: 'banner', messageType: 'audio', mediaUrl: '/uploads/voice.wav' },
  { displayMode: 'popup', messageType: 'notice' },
  { displayMode: 'popup', messageType: 'file', mediaUrl: '/uploads/trip-rules.txt', fileName: '春游须知.txt', fileType: 'text/plain' },
  { displayMode: 'fullscreen', messageType: 'notification' },
  { displayMode: 'daily_safety_fullscreen', source: 'daily_safety' },
  { displayMode: 'head_teacher_message_fullscreen', source: 'head_teacher_message' },
]
const PICTURE: Broadcast = { messageType: 'file', mediaUrl: '/uploads/spring-trip.svg', fileName: '春游.svg', fileType: 'image/svg+xml' }

function createSending(number: number, most: number, random: () => number, now: () => number): Sending {
  const one = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)] as Item
  const sender = `老师${number}号`
  const pictures = random() < 0.4 ? 1 + Math.floor(random() * 6) : 0
  const kind = pictures ? { ...PICTURE, displayMode: one(['banner', 'popup', 'fullscreen'] as const) } : one(KINDS)
  const expiresAt = random() < 0.1 ? now() + Math.floor(random() * 20_000) - 2000 : Number.POSITIVE_INFINITY
  const message: Broadcast = {
    ...kind,
    sender,
    senderAccountId: sender,
    content: kind.mediaUrl ? undefined : `${sender}：请准备上课`,
    // A page that has just come may need one second to paint.
    popupDuration: 2,
    expiresAt: expiresAt < Number.POSITIVE_INFINITY ? new Date(expiresAt).toISOString() : undefined,
  }
  const messages = Array.from({ length: Math.min(pictures || 1, most) }, (_, index) => ({ ...message, messageId: `b${number}-${index}` }))
  return { sender, messages, expiresAt }
}

/** Runs in every page: tells once whose message the class sees there, and how many of them. The home page lists notices too. */
function watchDisplay() {
  if (!/\/(banner|popup|fullscreen|daily-safety-display)\.html/.test(location.pathname)) return
  const observer = new MutationObserver(() => {
    const text = document.body?.textContent ?? ''
    const sender = /老师\d+号/.exec(text)?.[0]
    if (!sender) return
    observer.disconnect()
    const [, count, pages] = /(\d+) 张图片|1 \/ (\d+)/.exec(text) ?? []
    document.documentElement.dataset.shown = sender
    // Kept at once: a window that closes takes along whatever its page was still about to tell.
    const shown = JSON.parse(localStorage.getItem('shown') ?? '[]')
    localStorage.setItem('shown', JSON.stringify([...shown, [sender, Number(count ?? pages ?? 1)]]))
  })
  observer.observe(document, { childList: true, subtree: true, characterData: true })
}

/** Runs on the screen: how many windows of these pages show their message. */
function countShown(pages: string[]) {
  const displays = document.querySelectorAll<HTMLIFrameElement>(pages.map((page) => `iframe[data-page="${page}"]`).join())
  return [...displays].filter(({ contentDocument }) => contentDocument?.documentElement?.dataset.shown).length
}

/** Makes random numbers, the same ones again for the same seed. */
function createRandom(seed: number) {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}
