import assert from 'node:assert/strict'
import { test } from 'node:test'
import { bundle } from '../../../test/bundle'
import { openScreenBrowser } from '../../../test/screen-browser'

declare const kit: typeof import('./safe-html')

test('a page takes only text, known pictures and web links from HTML that others wrote', async (context) => {
  const browser = await openScreenBrowser()
  context.after(() => browser.close())
  const page = await browser.newPage()
  await page.evaluate((await bundle(`export * from './safe-html'`, __dirname)).script)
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
      copy('<img src="/ours/1.png" width="50%" style="max-height: 9px; height: 15.75pt"><img src="/ours/2.png" width="30">'),
      copy('<p>甲<img src="/ours/1.png"></p>', rules, false),
      copy('<a href="https://x.example/?a=1&b=2" target="_blank">甲</a><a href="javascript:alert(1)">乙</a><a href="//x.example">丙</a>'),
    ]
  })
  assert.deepEqual(copies, [
    '<p>甲 &lt;b&gt; <strong>乙</strong></p>',
    '甲<em>乙<b>丙</b></em>己',
    '<table><tbody><tr><td colspan="20" rowspan="2">一</td><td colspan="1">二</td><th colspan="3">三</th></tr></tbody></table>',
    '<img alt="原卷公式 /ours/1.png">[图]',
    '<img alt=" /ours/1.png" data-height="21"><img alt=" /ours/2.png" data-width="30">',
    '<p>甲</p>',
    '<a href="https://x.example/?a=1&amp;b=2">甲</a><a>乙</a><a>丙</a>',
  ])

  const marked = await page.evaluate(async () => {
    const place = document.createElement('div')
    document.body.append(place)
    const show = (markup: string) => {
      place.replaceChildren(kit.safeHtml(markup))
      return place.innerHTML.replace(/&quot;/g, "'")
    }
    const url = 'url(http://x.example/seen.png)'
    const shown = [
      show(`<span style="text-decoration: underline wavy red; background: ${url}">甲</span>`),
      show(`<span style="text-emphasis: filled dot; text-emphasis-position: over right; list-style: ${url}">乙</span>`),
      show('10<span style="vertical-align: super">3</span><sup style="vertical-align: super">2</sup>'),
    ]
    for (const style of [
      `background-image: ${url}`,
      'background: u\\72l(http://x.example/seen.png)',
      `--a: ${url}; --b: underline; background: var(--a); text-decoration: var(--b)`,
      `text-decoration: underline; border-image: ${url}`,
      `cursor: ${url}, auto; content: ${url}; mask: ${url}`,
    ])
      shown.push(show(`<b style="${style}">丙</b><math style="${style}"><mi style="${style}">x</mi></math>`))
    await new Promise((resolve) => setTimeout(resolve, 200))
    return shown
  })
  const plain = '<b>丙</b><math><mi>x</mi></math>'
  assert.deepEqual(marked, [
    '<span style="text-decoration-line: underline; text-decoration-style: wavy;">甲</span>',
    '<span style="text-emphasis-style: filled dot; text-emphasis-position: under right;">乙</span>',
    '10<span><sup>3</sup></span><sup>2</sup>',
    ...[plain, plain, plain],
    plain.replace('<b>', '<b style="text-decoration-line: underline;">'),
    plain,
  ])

  const formulas = await page.evaluate(() => {
    const rules = { widestCell: 12 }
    const place = document.createElement('div')
    place.append(
      kit.safeHtml(
        '<font color="red" size="7">甲<b>乙</b></font><style>丙</style><svg><text>丁</text></svg><table><tr><td colspan="20">戊</td></tr></table>' +
          '<math display="block" onclick="alert(1)"><semantics><mfrac class="x"><mn>1</mn><mn>2</mn></mfrac><annotation>\\frac12</annotation></semantics></math>',
        rules,
      ),
    )
    return place.innerHTML
  })
  assert.equal(
    formulas,
    '<font>甲<b>乙</b></font><table><tbody><tr><td colspan="12">戊</td></tr></tbody></table>' +
      '<math display="block"><semantics><mfrac><mn>1</mn><mn>2</mn></mfrac></semantics></math>',
  )
  assert.deepEqual(asked, [])
})
