import assert from 'node:assert/strict'
import { test } from 'node:test'
import { bundle } from '../../test/bundle'
import { openScreenBrowser } from '../../test/screen-browser'

test('seats get their width from the names that stand on them, and long names two lines', async () => {
  const { script } = await bundle(`export { nameLines, nameWidth } from './name-width'`, __dirname)
  const browser = await openScreenBrowser()
  try {
    const page = await browser.newPage()
    await page.addScriptTag({ content: script })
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
