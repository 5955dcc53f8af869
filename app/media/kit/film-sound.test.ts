/*
 * Plays a real recording in a browser and checks what `shareSound` tells the desktop and whether
 * the film runs. `openFilm` gives each test its own page, where a fake `desktop` notes messages in
 * `told` and sends states back through `say`. The tests then play or pause the film and compare
 * `told` with the expected order.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Browser } from 'playwright-core'
import { bundle } from '../../../test/bundle'
import { openScreenBrowser } from '../../../test/screen-browser'
import { classReads } from '../../../test/sound'

let browser: Browser
let script = ''

before(async () => {
  ;({ script } = await bundle(`export { shareSound } from './film-sound'`, __dirname))
  browser = await openScreenBrowser()
})
after(() => browser.close())

/** A page with a film that has just been started. `answers` are the states that it is told at once after each of its requests. */
async function openFilm(answers: readonly string[]) {
  const page = await browser.newPage()
  await page.evaluate(`{
    told = []
    const hearing = []
    say = (id, ...states) => states.forEach((state) => hearing.forEach((hear) => hear({ id, state, at: 0, length: 0 })))
    desktop = {
      tell(name, said) {
        if (name !== 'sound-goes-on') told.push([name, said.id ?? said])
        // All answers come at once, before the page has noticed that its film has paused.
        if (name === 'sound-ask') setTimeout(say, 0, said.id, ...${JSON.stringify(answers)})
      },
      listen: (name, hear) => void (name === 'sound-state' && hearing.push(hear)),
    }
  }`)
  // Comes after `desktop` is set up, since film-sound.ts subscribes to `sound-state` while it
  // loads.
  await page.addScriptTag({ content: script })
  await page.evaluate(`{
    film = document.createElement('video')
    film.src = 'data:audio/wav;base64,${classReads().toString('base64')}'
    isHeldBack = kit.shareSound(film)
    film.play().catch(() => {})
  }`)
  const told = async () => {
    const all = await page.evaluate<[name: string, id: string][]>('told')
    // Ids contain the page's start time, so each is replaced by its place in order of first use.
    const ids = [...new Set(all.map(([, id]) => id))]
    return all.map(([name, id]) => `${name} ${ids.indexOf(id) + 1}`)
  }
  return { page, told }
}

// Both states arrive in one task, so the film plays again before its `pause` event fires; that
// late event must not end the request.
test('a film that has to wait for a moment goes on, and asks only once', async () => {
  const { page, told } = await openFilm(['waiting', 'playing'])
  await page.waitForFunction('film.currentTime > 0.3')
  assert.deepEqual([await page.evaluate('film.paused'), await told()], [false, ['sound-ask 1']])
})

test('a film that waits asks anew when somebody presses play, and never sounds once it was taken back', async () => {
  const { page, told } = await openFilm(['waiting'])
  await page.waitForFunction('isHeldBack()')
  // Playing a held-back film ends request 1 and opens request 2, which is told to wait as well:
  // three messages.
  await page.evaluate('film.play().catch(() => {})')
  await page.waitForFunction('told.length === 3 && isHeldBack()')
  assert.deepEqual(await told(), ['sound-ask 1', 'sound-stop 1', 'sound-ask 2'])
  await page.evaluate('film.pause()')
  assert.deepEqual((await told()).slice(3), ['sound-stop 2'])
  // Neither id is in `line` any more, so `playing` must find no film to start.
  await page.evaluate(`told.forEach(([, id]) => say(id, 'playing'))`)
  await page.waitForTimeout(200)
  assert.deepEqual(await page.evaluate('[film.paused, film.currentTime < 0.3, isHeldBack()]'), [true, true, false])
})
