import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Browser, Page } from 'playwright-core'
import { bundle } from '../../test/bundle'
import { openScreenBrowser } from '../../test/screen-browser'

let browser: Browser
let script: string
before(async () => {
  browser = await openScreenBrowser()
  ;({ script } = await bundle(`export * from './when-left'`, __dirname))
})
after(() => browser.close())

/** A page with a text that goes after five minutes, and a code that goes after one. `atWork` says that something is being sent, `speaks` that the one with the code does. */
async function open(): Promise<Page> {
  const page = await browser.newPage()
  await page.clock.install()
  await page.setContent('<textarea></textarea><p><button>1</button></p><button>发送</button>')
  await page.addScriptTag({ content: script })
  await page.evaluate(`{
    gone = []
    atWork = speaks = false
    const forget = (name) => () => gone.push(name)
    kit.whenLeft(300_000, forget('text'), () => atWork)
    kit.whenLeft(60_000, forget('code'), () => speaks, document.querySelector('p'))
  }`)
  return page
}

const gone = (page: Page) => page.evaluate('gone.splice(0).join(" ")')

test('what a child leaves half done ends once, and not while it still writes', async () => {
  const page = await open()
  // A slow child needs twenty minutes for its text, by a keyboard on the screen. A code from before is no longer there.
  await page.getByText('1').click()
  for (let minutes = 0; minutes < 20; minutes += 4) {
    await page.locator('textarea').fill(`${minutes}`)
    await page.clock.runFor(240_000)
  }
  assert.equal(await gone(page), 'code')
  await page.clock.runFor(61_000)
  assert.equal(await gone(page), 'text')
  await page.clock.runFor(3_600_000)
  assert.equal(await gone(page), '')

  await page.getByText('1').click()
  await page.clock.runFor(299_000)
  assert.equal(await gone(page), 'code')
  await page.clock.runFor(2000)
  assert.equal(await gone(page), 'text')
})

test('what is being sent when the time is over has the whole time again', async () => {
  const page = await open()
  await page.getByText('发送').click()
  await page.evaluate('atWork = true')
  await page.clock.runFor(310_000)
  await page.evaluate('atWork = false')
  await page.clock.runFor(280_000)
  assert.equal(await gone(page), 'code')
  await page.clock.runFor(20_000)
  assert.equal(await gone(page), 'text')
})

test('a code waits for whoever speaks, and for a minute from the end of that', async () => {
  const page = await open()
  await page.getByText('1').click()
  await page.evaluate('speaks = true')
  await page.clock.runFor(119_000)
  await page.evaluate('speaks = false')
  await page.clock.runFor(50_000)
  assert.equal(await gone(page), '')
  await page.clock.runFor(10_000)
  assert.equal(await gone(page), 'code')

  // One press ends the speech just before the code's minute is over.
  await page.getByText('1').click()
  await page.clock.runFor(56_000)
  await page.evaluate('speaks = true')
  await page.clock.runFor(3000)
  await page.getByText('发送').click()
  await page.evaluate('speaks = false')
  await page.clock.runFor(50_000)
  assert.equal(await gone(page), '')
})

test('after a night in which the PC slept, the first touch finds nothing of the day before', async () => {
  const page = await open()
  await page.getByText('1').click()
  await page.evaluate(`{
    const now = performance.now()
    performance.now = () => now + 8 * 3_600_000
    document.body.onpointerdown = () => gone.push('pressed')
  }`)
  await page.getByText('发送').click()
  assert.equal(await gone(page), 'text code pressed')
})
