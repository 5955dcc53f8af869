import assert from 'node:assert/strict'
import { test } from 'node:test'
import { png } from '../../../school/png'
import { bundle } from '../../../test/bundle'
import { openScreenBrowser } from '../../../test/screen-browser'

declare const kit: typeof import('./fit-question')

test('a question is as large as its place allows, and its words are whole', async (context) => {
  const browser = await openScreenBrowser()
  context.after(() => browser.close())
  const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } })
  const contents = `export * from './fit-question'; import '../../page-kit/base.css'; import './question-area.css'`
  const { script, style } = await bundle(contents, __dirname)
  await page.evaluate(script)
  await page.addStyleTag({ content: style })

  /** Its size, and how many lines each word marked with `b` takes. */
  const draw = (markup: string, width: number, height = 300) =>
    page.evaluate(
      ([markup, width, height]) => {
        document.body.innerHTML = `<div class="question-area" style="width: ${width}px; height: ${height}px">${markup}</div>`
        const area = document.querySelector<HTMLElement>('.question-area') as HTMLElement
        kit.fitQuestion(area)
        const lines = [...area.querySelectorAll('b')].map((word) => word.getClientRects().length)
        return { size: Number(area.style.getPropertyValue('--question')), lines, isWhole: area.scrollWidth <= area.clientWidth }
      },
      [markup, width, height] as const,
    )

  assert.equal((await draw('短', 900)).size, 80)
  const word = await draw('<b>Wednesday</b>', 300)
  assert.ok(word.size > 40 && word.size < 80, `${word.size}`)
  assert.deepEqual([word.lines, word.isWhole], [[1], true])
  const tooLong = await draw('<b>Donaudampfschifffahrt</b>', 200)
  assert.deepEqual([tooLong.size, tooLong.lines, tooLong.isWhole], [28, [2], true])
  for (const run of ['_'.repeat(60), 'https://school.example/library/2026/autumn/reading-list.html']) {
    const { size, isWhole } = await draw(`<p>读 ${run}</p>`, 900)
    assert.ok(size > 40 && isWhole, `${size}`)
  }

  const choices = (words: string) =>
    `<div class="choices" style="display: grid; grid-template-columns: repeat(2, minmax(0, 1fr))">${words.replace(/\S+/g, '<button><b>$&</b></button>')}</div>`
  const { lines } = await draw(choices('Internationalization 二 三'), 600, 400)
  assert.deepEqual(lines, [1, 1, 1])

  const pictureOf = (width: number, height: number) => `data:image/png;base64,${png(width, height, () => '000000').toString('base64')}`
  /** How high a picture stands beside words, in their size. */
  const heightOf = (width: number, height: number, alt = '', printed = '') =>
    page.evaluate(
      async ([source, alt, printed]) => {
        document.body.innerHTML = '<div class="question-area" style="width: 1600px; --question: 44">设 <img> 为</div>'
        const picture = Object.assign(document.querySelector('img') as HTMLImageElement, { src: source, alt })
        if (printed) picture.dataset.height = printed
        await picture.decode()
        kit.scaleWithScreen(picture)
        return picture.getBoundingClientRect().height / Number.parseFloat(getComputedStyle(picture).fontSize)
      },
      [pictureOf(width, height), alt, printed] as const,
    )
  for (const [width, height, shown, alt, printed] of [
    [15, 18, 1],
    [90, 45, 2.5],
    // A line to write on.
    [60, 2, 0.1],
    [200, 144, 8, '原卷公式'],
    // Made for print, where it is one line high.
    [600, 300, 1, '', '14'],
    [600, 300, 1, '原卷公式', '14'],
    // A photo is as large as it can be seen.
    [600, 300, 300 / 44, '', '150'],
  ] as const) {
    const found = await heightOf(width, height, alt, printed)
    assert.ok(Math.abs(found - shown) < 0.1, `${found} for ${height}`)
  }
  // A larger drawing is never shown smaller than a smaller one.
  let last = 0
  for (const height of [60, 90, 100, 200, 300]) {
    const found = await heightOf(2 * height, height)
    assert.ok(found >= last, `${found} for ${height}, and ${last} before`)
    last = found
  }

  // A long formula in a choice gets the whole line, and no line begins with the comma behind a picture.
  const stem = `<p style="width: 12.5em">${'一'.repeat(11)}<img src="${pictureOf(18, 18)}">，二</p>`
  const formulas = await page.evaluate(
    async (markup) => {
      document.body.innerHTML = `<div class="question-area" style="width: 1200px; height: 700px">${markup}</div>`
      const area = document.querySelector('.question-area') as HTMLElement
      const pictures = [...area.querySelectorAll('img')]
      for (const picture of pictures) {
        await picture.decode()
        kit.scaleWithScreen(picture)
        kit.fitQuestion(area)
      }
      const size = Number.parseFloat(getComputedStyle(area).fontSize)
      const comma = document.createRange()
      comma.selectNode(pictures[0]?.nextSibling as Text)
      const [first = 0, behind = 0] = [pictures[0], comma].map((part) => part?.getBoundingClientRect().bottom)
      return { size, heights: pictures.map((picture) => picture.clientHeight / size), isInLine: Math.abs(first - behind) < size / 2 }
    },
    stem + choices(`<img/src="${pictureOf(600, 18)}"> 二 三 四`),
  )
  assert.ok(formulas.size > 30 && formulas.isInLine, JSON.stringify(formulas))
  for (const height of formulas.heights) assert.ok(Math.abs(height - 1) < 0.1, JSON.stringify(formulas))

  const small = await browser.newPage({ viewport: { width: 1366, height: 768 } })
  await small.evaluate(script)
  const least = await small.evaluate(() => {
    document.body.innerHTML = `<div style="width: 300px; height: 100px; overflow: auto">${'很长的题目'.repeat(200)}</div>`
    const area = document.body.firstElementChild as HTMLElement
    kit.fitToScreen(area)
    return Math.round(Number.parseFloat(getComputedStyle(area).fontSize))
  })
  assert.equal(least, 20, 'the last row reads it as on a large screen')
})
