import assert from 'node:assert/strict'
import { test } from 'node:test'
import { build } from 'esbuild'
import { openScreenBrowser } from '../../../test/screen-browser'
import { classReads } from '../../../test/sound'

test('a film that has to wait for a moment goes on, and asks only once', async (context) => {
  const { outputFiles } = await build({
    stdin: { contents: `export { shareSound } from './film-sound'`, resolveDir: __dirname },
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'kit',
  })
  const browser = await openScreenBrowser()
  context.after(() => browser.close())
  const page = await browser.newPage()
  await page.evaluate(`{
    told = []
    const hearing = []
    const answer = ({ id }) => ['waiting', 'playing'].forEach((state) => hearing.forEach((hear) => hear({ id, state, at: 0, length: 0 })))
    desktop = {
      tell(name, said) {
        told.push(name)
        // Both words come at once, before the page has noticed that its film has paused.
        if (name === 'sound-ask') setTimeout(answer, 0, said)
      },
      listen: (name, hear) => void (name === 'sound-state' && hearing.push(hear)),
    }
  }`)
  await page.addScriptTag({ content: outputFiles[0]?.text })
  await page.evaluate(`{
    film = document.createElement('video')
    film.src = 'data:audio/wav;base64,${classReads().toString('base64')}'
    kit.shareSound(film)
    film.play().catch(() => {})
  }`)
  await page.waitForFunction('film.currentTime > 0.3')
  assert.deepEqual(await page.evaluate(`[film.paused, told.filter((name) => name !== 'sound-goes-on')]`), [false, ['sound-ask']])
})
