import assert from 'node:assert/strict'
import { test } from 'node:test'
import { build } from 'esbuild'
import { openScreenBrowser } from '../../test/screen-browser'

test("a date's calendar opens wherever the field is pressed", async () => {
  const { outputFiles } = await build({ entryPoints: [`${__dirname}/base.css`], bundle: true, write: false })
  const browser = await openScreenBrowser()
  try {
    const page = await browser.newPage()
    await page.setContent('<input class="input" type="date" value="2026-12-31">')
    await page.addStyleTag({ content: outputFiles[0]?.text ?? '' })
    const field = page.locator('input')
    for (const [place, day] of [
      [0.1, '2027-01-01'],
      [0.5, '2027-01-02'],
      [0.98, '2027-01-03'],
    ] as const) {
      const { x, y, width, height } = (await field.boundingBox()) ?? assert.fail()
      await page.mouse.click(x + place * width, y + height / 2)
      // In the calendar this is the next day; in the field it only goes from month to day. The calendar comes when it can.
      for (let tries = 0; tries < 100 && (await field.inputValue()) !== day; tries++) {
        await page.keyboard.press('ArrowRight')
        await page.keyboard.press('Enter')
      }
      assert.equal(await field.inputValue(), day)
    }
  } finally {
    await browser.close()
  }
})
