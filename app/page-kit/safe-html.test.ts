import assert from 'node:assert/strict'
import { test } from 'node:test'
import { build } from 'esbuild'
import { openScreenBrowser } from '../../test/screen-browser'

declare const kit: typeof import('./safe-html')

test('of HTML that others wrote, a page takes only what it names', async (context) => {
  const browser = await openScreenBrowser()
  context.after(() => browser.close())
  const page = await browser.newPage()
  const { outputFiles } = await build({
    stdin: { contents: `export * from './safe-html'`, resolveDir: __dirname },
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'globalThis.kit',
  })
  await page.evaluate(outputFiles[0]?.text ?? '')
  const asked: string[] = []
  page.on('request', (request) => asked.push(request.url()))

  const copies = await page.evaluate(() => {
    const rules = {
      withLinks: true,
      picture: (source: string, description: string) =>
        source.startsWith('/ours/') ? Object.assign(new Image(), { alt: `${description} ${source}` }) : '[图]',
    }
    const copy = (markup: string, { picture, ...rest } = rules, withPictures = true) => {
      const place = document.createElement('div')
      place.append(kit.safeHtml(markup, withPictures ? { ...rest, picture } : rest))
      return place.innerHTML
    }
    return [
      copy('<p class="x" onclick="alert(1)" style="color:red">甲 &lt;b&gt; <strong id="y">乙</strong><!-- 丙 --></p>'),
      copy('甲<em>乙<b>丙</b></em><script>丁</script><iframe src="http://x.example"></iframe><svg><text>戊</text></svg>己'),
      copy('<table><tr><td colspan="50" rowspan="2">一</td><td colspan="abc">二</td><th colspan="3">三</th></tr></table>'),
      copy('<img src="/ours/1.png" alt="原卷公式" onerror="alert(1)"><img src="http://x.example/2.png">'),
      copy('<p>甲<img src="/ours/1.png"></p>', rules, false),
      copy('<a href="https://x.example/?a=1&b=2" target="_blank">甲</a><a href="javascript:alert(1)">乙</a><a href="//x.example">丙</a>'),
    ]
  })
  assert.deepEqual(copies, [
    '<p>甲 &lt;b&gt; <strong>乙</strong></p>',
    '甲<em>乙<b>丙</b></em>己',
    '<table><tbody><tr><td colspan="20" rowspan="2">一</td><td colspan="1">二</td><th colspan="3">三</th></tr></tbody></table>',
    '<img alt="原卷公式 /ours/1.png">[图]',
    '<p>甲</p>',
    '<a href="https://x.example/?a=1&amp;b=2">甲</a><a>乙</a><a>丙</a>',
  ])

  const formulas = await page.evaluate(() => {
    const rules = { widestCell: 12 }
    const place = document.createElement('div')
    place.append(
      kit.safeHtml(
        '<font color="red">甲<b>乙</b></font><style>丙</style><svg><text>丁</text></svg><table><tr><td colspan="20">戊</td></tr></table>' +
          '<math display="block" onclick="alert(1)"><semantics><mfrac class="x"><mn>1</mn><mn>2</mn></mfrac><annotation>\\frac12</annotation></semantics></math>',
        rules,
      ),
    )
    return place.innerHTML
  })
  assert.equal(
    formulas,
    '甲<b>乙</b><table><tbody><tr><td colspan="12">戊</td></tr></tbody></table>' +
      '<math display="block"><semantics><mfrac><mn>1</mn><mn>2</mn></mfrac></semantics></math>',
  )
  assert.deepEqual(asked, [])
})
