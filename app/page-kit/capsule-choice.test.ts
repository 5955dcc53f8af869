import assert from 'node:assert/strict'
import { test } from 'node:test'
import { bundle } from '../../test/bundle'
import { openScreenBrowser } from '../../test/screen-browser'

test('a drop-down field is chosen from with buttons and arrow keys', async () => {
  const contents = `export * from './capsule-choice'; export { nameLines, nameWidth } from './name-width'; import './base.css'; import './capsule-choice.css'`
  const { script, style } = await bundle(contents, __dirname)

  const browser = await openScreenBrowser()
  try {
    const page = await browser.newPage()
    await page.setContent(`<label for="scope">比较范围</label>
      <select id="scope"><option value="teacher">同一老师名下 · 同年级</option><option value="old" disabled>往年</option><option value="school">全校</option><option value="history">本班历史</option></select>`)
    await page.addStyleTag({ content: style })
    await page.addScriptTag({ content: script })
    await page.evaluate(`
      changes = []
      scope.onchange = () => changes.push(scope.value)
      choice = kit.mount('scope', { teacher: '同一老师' })`)
    const changes = () => page.evaluate('changes')
    const group = page.getByRole('group', { name: '比较范围' })
    const pressed = () => group.locator('[aria-pressed=true]').allTextContents()
    const focused = () => page.evaluate('document.activeElement.textContent')

    assert.equal(await page.evaluate(`[kit.mount('scope'), kit.mount('none')].some(Boolean)`), false)
    assert.deepEqual([await group.count(), await page.locator('select').isVisible(), await pressed()], [1, false, ['同一老师']])
    const heights = await group.getByRole('button').evaluateAll((buttons) => buttons.map((button) => button.getBoundingClientRect().height))
    assert.ok(Math.min(...heights) >= 48)

    await group.getByText('同一老师').click()
    assert.deepEqual(await changes(), [])
    for (const key of ['ArrowRight', 'ArrowRight', 'ArrowRight', 'ArrowLeft', 'Home', 'End']) await page.keyboard.press(key)
    assert.deepEqual(await changes(), ['school', 'history', 'teacher', 'history', 'teacher', 'history'])
    assert.deepEqual([await pressed(), await focused()], [['本班历史'], '本班历史'])

    // The page puts another option first: the focus stays with what it was on.
    await page.evaluate(`scope.prepend(new Option('<b>全区</b>', 'district')); kit.syncAll()`)
    assert.deepEqual([await pressed(), await focused()], [['本班历史'], '本班历史'])
    await group.getByText('<b>全区</b>').click()
    assert.equal(await page.evaluate('scope.value'), 'district')

    await page.evaluate('scope.disabled = true; choice.sync()')
    assert.equal(await group.locator('button:enabled').count(), 0)
    await page.evaluate('choice.dispose()')
    assert.deepEqual([await group.count(), await page.evaluate(`Boolean(kit.mount('scope'))`)], [0, true])

    // Seats get their width from the names that stand on them.
    const [two, four] = (await page.evaluate(`['王一', '欧阳一诺'].map(kit.nameWidth)`)) as [number, number]
    assert.ok(two > 1.5 && four > 1.8 * two)
    const names = [
      '欧阳一诺',
      '阿卜杜拉·买买提江',
      '阿卜杜热合曼买买提江',
      'Christopher',
      'Anna-Maria Schneider',
      '𬱟𬱟𬱟𬱟𬱟',
      '王芳（大）',
      '努尔・买买提',
    ]
    assert.deepEqual(await page.evaluate(`${JSON.stringify(names)}.map((name) => kit.nameLines(name).join('|'))`), [
      '欧阳一诺',
      '阿卜杜拉·|买买提江',
      '阿卜杜热合|曼买买提江',
      'Christopher',
      'Anna-Maria |Schneider',
      '𬱟𬱟𬱟|𬱟𬱟',
      '王芳|（大）',
      '努尔・|买买提',
    ])
  } finally {
    await browser.close()
  }
})
