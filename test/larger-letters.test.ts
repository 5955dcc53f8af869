import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Frame } from 'playwright-core'
import { V3NavigationConfig } from '../app/dashboard/shared/navigation-config'
import { openClassroom } from './classroom'
import { shownPage } from './main-window'
import { READY } from './room'
import { findUnreachable } from './unreachable'

/** The 整体界面字号 that leaves pages as large as they are, and those with which the test looks at them. */
const [REGULAR, LOOKED_AT] = [14, [14, 20, 24]]

test('every button of every tool can be reached by finger, however large the letters are', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'], size: { width: 1366, height: 768 } })
  await room.school.connected()
  const shell = await room.page('dashboard-shell')
  const problems: string[] = []

  /** Gives the main window's page the room that it has with letters of this size. To draw it larger as well would only take longer. */
  const giveRoom = (letters: number) =>
    room.screen.locator('iframe[data-page="dashboard-shell"]').evaluate(async (frame: HTMLElement, zoom) => {
      const { clientWidth, clientHeight } = frame.parentElement as HTMLElement
      Object.assign(frame.style, { width: `${clientWidth / zoom}px`, height: `${clientHeight / zoom}px` })
      // In the first frame, the page may still be hiding the names of its areas.
      for (const _ of [1, 2]) await new Promise(requestAnimationFrame)
    }, letters / REGULAR)

  async function look(name: string) {
    const tool = (await (await shell.waitForSelector('iframe:not([inert])')).contentFrame()) as Frame
    await whenComplete(tool)
    // Each page begins with the size that the last one ended with.
    LOOKED_AT.reverse()
    for (const letters of LOOKED_AT) {
      await giveRoom(letters)
      const found = (await Promise.all([shell, tool].map(findUnreachable))).flat()
      if (found.length) problems.push(`${name}, ${letters}: ${found.join(', ')}`)
    }
  }

  async function lookAtTabs(area: string) {
    const tabs = await shell.locator('.entries').getByRole('tab').all()
    for (const tab of tabs) {
      await tab.click()
      await look(`${area} › ${await tab.innerText()}`)
    }
    if (!tabs.length) await look(area)
  }

  for (const { id, label } of V3NavigationConfig) {
    // A call has a window of its own.
    if (id === 'call') continue
    await shell.locator('#v3-primary').getByRole('button', { name: label }).click()
    if (id !== 'settings') {
      await lookAtTabs(label)
      continue
    }
    const settings = await shownPage(shell, label)
    await settings.getByRole('tab').first().waitFor()
    for (const category of await settings.getByRole('tab').all()) {
      await category.click()
      await lookAtTabs((await category.innerText()).trim())
    }
  }
  assert.deepEqual(problems, [])
})

test('a window whose size is fixed keeps all its buttons, however large the letters are', async () => {
  const room = await openClassroom({
    loggedIn: true,
    size: { width: 1366, height: 768 },
    setUp: ({ userData }) => writeFileSync(join(userData, 'display-preferences.json'), JSON.stringify({ uiFontSize: LOOKED_AT.at(-1) })),
  })
  const edge = room.screen.locator('iframe[data-page="edge-shortcuts"]')
  await edge.first().contentFrame().getByRole('button').click()
  const countdown = edge.last().contentFrame().locator(READY).getByRole('button', { name: '课堂倒计时' })
  await countdown.waitFor()
  const panel = (await (await edge.last().elementHandle())?.contentFrame()) as Frame
  assert.deepEqual(await findUnreachable(panel), [])

  await countdown.click()
  const timer = await room.page('classroom-timer')
  await timer.locator(READY).getByText('从右上角小窗开始').click()
  await timer.getByRole('button', { name: /^10\s*分钟/ }).click()
  await timer.locator(READY).getByRole('button', { name: '全屏' }).waitFor()
  assert.deepEqual(await findUnreachable(timer), [])

  // Nor does each pupil have to scroll before it can answer at the screen.
  room.school.screenQuiz.start([0])
  const submit = (await room.page('quiz-tabs')).frameLocator('#desktop-quiz').getByRole('button', { name: '确认提交' })
  await submit.waitFor()
  const { y, height } = (await submit.boundingBox()) ?? { y: Number.NaN, height: 0 }
  assert.ok(y + height < 768, `${y}`)
})

/** Waits until nothing more is added to a page. */
async function whenComplete(page: Frame): Promise<void> {
  await page.waitForFunction(async () => {
    const count = () => document.querySelectorAll('*').length
    const before = count()
    await new Promise((resolve) => setTimeout(resolve, 100))
    return document.readyState === 'complete' && count() === before
  })
}
