import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Browser, Page } from 'playwright-core'
import { bundle } from '../../../../test/bundle'
import { openScreenBrowser } from '../../../../test/screen-browser'

let browser: Browser
let page: Page
let script = ''

before(async () => {
  const contents = `
    import { createPanelCard } from './panel-card'
    import { textEntry } from '../../kit/settings-fields'
    export const loads = [], saves = []
    export let tell
    const asked = (list, said) => new Promise((answer, refuse) => list.push({ said, answer, refuse: (text) => refuse(new Error(text)) }))
    export const card = createPanelCard({
      id: 'bellTab',
      tabs: ['general/fonts'],
      load: () => asked(loads),
      follow: (take) => { tell = take },
      save: (edited) => asked(saves, edited),
      draw: (form) => [textEntry(form, 'name', { label: '名称' }), textEntry(form, 'place', { label: '地点' })],
    }, { changed() {}, show() {} })
    document.body.append(card.element)`
  ;({ script } = await bundle(contents, __dirname))
  browser = await openScreenBrowser()
})
after(() => browser.close())

/** A panel with two texts, whose reads and saves are answered by hand: `answer` takes the oldest that waits. */
async function openCard() {
  page = await browser.newPage()
  await page.addScriptTag({ content: script })
  await page.evaluate(`void kit.card.open('general/fonts')`)
  const run = (code: string) => page.evaluate(code)
  return {
    run,
    answerLoad: (values: object) => run(`kit.loads.shift().answer(${JSON.stringify(values)})`),
    answerSave: (outcome: object) => run(`kit.saves.shift().answer(${JSON.stringify(outcome)})`),
    name: page.getByLabel('名称'),
    place: page.getByLabel('地点'),
    save: page.getByRole('button', { name: '保存' }),
    status: page.getByRole('status'),
    isEdited: () => run('kit.card.isEdited()'),
  }
}

test('nothing can be saved until the values have been read, which can be tried again', async () => {
  const { run, answerLoad, name, save } = await openCard()
  assert.equal(await save.isDisabled(), true)
  await run(`kit.loads.shift().refuse('Cannot read')`)
  await page.getByRole('button', { name: '重新读取' }).click()
  assert.equal(await save.isDisabled(), true)
  await answerLoad({ name: '上课铃', place: '教室' })
  assert.equal(await name.inputValue(), '上课铃')
  assert.equal(await save.isEnabled(), true)
})

test('a save sends what was edited, once, and keeps what is typed meanwhile', async () => {
  const { run, answerLoad, answerSave, name, place, save, status, isEdited } = await openCard()
  await answerLoad({ name: '上课铃', place: '教室' })
  await name.fill(' 下课铃 ')
  await save.dblclick()
  assert.deepEqual(await run('kit.saves.map(({ said }) => said)'), [{ name: ' 下课铃 ' }])
  await place.fill('走廊')
  await answerSave({ success: true, stored: { name: '下课铃', place: '教室' } })
  await status.getByText('已保存。').waitFor()
  assert.deepEqual([await name.inputValue(), await place.inputValue(), await isEdited()], ['下课铃', '走廊', true])

  // What is read while a save is still under way is out of date, and is not shown.
  await run(`void kit.card.open('general/fonts')`)
  await save.click()
  await answerSave({ success: true })
  await answerLoad({ name: '上课铃', place: '教室' })
  assert.deepEqual([await name.inputValue(), await place.inputValue(), await isEdited()], ['下课铃', '走廊', false])
})

test('a failure is told in words for people, and loses nothing', async () => {
  const { run, answerLoad, answerSave, name, save, status, isEdited } = await openCard()
  await answerLoad({ name: '上课铃', place: '教室' })
  await name.fill('下课铃')
  const failures: [answer: () => Promise<unknown>, told: string][] = [
    [() => answerSave({ success: false, message: '名称已被使用。' }), '名称已被使用。'],
    [() => run(`kit.saves.shift().refuse('ENOSPC')`), '保存失败。'],
  ]
  for (const [answer, told] of failures) {
    await save.click()
    await answer()
    await status.getByText(told).waitFor()
    assert.deepEqual([await name.inputValue(), await isEdited()], ['下课铃', true])
  }
})

test('changes from elsewhere are taken in, and another class begins anew', async () => {
  const { run, answerLoad, name, place, isEdited } = await openCard()
  await run(`kit.tell({ place: '操场' })`)
  await answerLoad({ name: '上课铃', place: '教室' })
  assert.equal(await place.inputValue(), '操场')
  await name.fill('下课铃')
  await run(`kit.tell({ name: '预备铃', place: '走廊' })`)
  assert.deepEqual([await name.inputValue(), await place.inputValue()], ['下课铃', '走廊'])

  await run('kit.card.forget()')
  assert.equal(await name.count(), 0)
  await answerLoad({ name: '上课铃', place: '教室' })
  assert.deepEqual([await name.inputValue(), await isEdited()], ['上课铃', false])
})
