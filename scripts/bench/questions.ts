import { setTimeout as wait } from 'node:timers/promises'
import type { Browser, Frame } from 'playwright-core'
import { longestBlock } from '../../browser-shell/control'
import type { Room } from '../../test/room'
import type { Row } from '../bench'
import { openRoom } from './broadcast'
import { median } from './median'

const OPENINGS = 10
const TURNS = 12
const TEXT = '小明从家走到学校，每分钟走六十米，走了十五分钟。'

/** How soon a class sees a teacher's questions, and the next one. */
export async function questions(browser: Browser): Promise<Row[]> {
  const classroom = await openRoom(browser, { loggedIn: true })
  const { room } = classroom
  await room.school.connected()
  const empty = await openRoom(browser, { main: 'scripts/bench/empty-banner.js' })

  const [few, many, floor]: number[][] = [[], [], []]
  for (let time = 1; time <= OPENINGS; time++) {
    few?.push(await push(classroom, [`第${time}次：${TEXT}`]))
    // As much as a teacher can send at once.
    many?.push(
      await push(
        classroom,
        Array.from({ length: 100 }, (_, index) => (index ? TEXT.repeat(270) : `第${time}次，很多题：${TEXT}`)),
      ),
    )
    floor?.push(await empty.opening('Empty', () => empty.room.client.process.send('open over the whole screen')))
    empty.room.client.process.send('close')
    await empty.room.gone('empty-window')
  }
  await empty.room.close()
  const turns = await turn(room)
  const held = await holds(room)
  await room.close()

  const least = { floor: median(floor ?? []), unit: 'ms', against: 'an empty window of its size' } as const
  return [
    { name: 'A question until it is painted over the whole screen', client: median(few ?? []), ...least },
    { name: '… one of a set of 2 MB', client: median(many ?? []), ...least },
    { name: 'The next question with ten new formulas, on a PC six times slower', ...turns, unit: 'ms', against: 'its text on a bare page' },
    { name: 'Longest pause while the set of 2 MB is turned', ...held, unit: 'ms', against: 'the time between' },
  ]
}

const send = ({ school }: Room, texts: string[]) =>
  school.push({ type: 'desktop_quiz_sync', displayMode: 'question_window', questions: texts.map((content, id) => ({ id, content })) })

async function push({ room, opening }: Awaited<ReturnType<typeof openRoom>>, texts: string[]): Promise<number> {
  const took = await opening(texts[0] ?? '', () => send(room, texts))
  room.school.questions.end()
  await room.gone('question-display')
  return took
}

async function turn(room: Room): Promise<{ client: number; floor: number }> {
  const texts = Array.from({ length: TURNS + 2 }, (_, question) => {
    const formulas = Array.from(
      { length: 10 },
      (_, part) => `$${question + 2}x^${part + 1} + \\frac{${part + 1}}{${question + 11}} = ${part}$`,
    )
    return `第${question + 1}题 解方程：${formulas.join('，')}`
  })
  send(room, texts)
  const page = await room.page('question-display')
  await page.locator('.question-area svg').first().waitFor()
  await wait(2000)
  const slow = await room.screen.context().newCDPSession(room.screen)
  await slow.send('Emulation.setCPUThrottlingRate', { rate: 6 })
  const [client, floor]: [number[], number[]] = [[], []]
  for (const text of texts.slice(1, TURNS + 1)) {
    client.push(await pressUntilPainted(page, text.slice(0, 5)))
    floor.push(await paintText(page, text))
    // A class takes at least this long for a question.
    await wait(2000)
  }
  await slow.send('Emulation.setCPUThrottlingRate', { rate: 1 })
  return { client: median(client), floor: median(floor) }
}

const pressUntilPainted = (page: Frame, text: string) =>
  page.evaluate(
    (wanted) =>
      new Promise<number>((resolve) => {
        const from = performance.now()
        new MutationObserver((_, watch) => {
          if (!document.querySelector('.question-area')?.textContent?.startsWith(wanted)) return
          watch.disconnect()
          requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - from)))
        }).observe(document.body, { subtree: true, childList: true })
        document.getElementById('next')?.click()
      }),
    text,
  )

/** The same text and nothing else, in a document of its own. */
const paintText = (page: Frame, text: string) =>
  page.evaluate(async (content) => {
    const frame = document.createElement('iframe')
    frame.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%; font-size: 40px'
    document.body.append(frame)
    await new Promise((resolve) => setTimeout(resolve, 300))
    const from = performance.now()
    frame.contentDocument?.body.append(content)
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    const took = performance.now() - from
    frame.remove()
    return took
  }, text)

async function holds(room: Room): Promise<{ client: number; floor: number }> {
  const { process } = room.client
  room.school.questions.end()
  await room.gone('question-display')
  send(
    room,
    Array.from({ length: 100 }, (_, index) => `${index + 1}。${TEXT.repeat(270)}`),
  )
  const page = await room.page('question-display')
  await page.getByText('1。').first().waitFor()
  await wait(2000)
  await longestBlock(process)
  const [turned, quiet]: [number[], number[]] = [[], []]
  while (turned.length < TURNS) {
    await pressUntilPainted(page, `${turned.length + 2}。`)
    // The answer is also written to the disk, which must not disturb the next turn.
    await wait(500)
    turned.push(await longestBlock(process))
    await wait(500)
    quiet.push(await longestBlock(process))
  }
  return { client: Math.max(...turned), floor: Math.max(...quiet) }
}
