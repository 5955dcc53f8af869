import assert from 'node:assert/strict'
import { test } from 'node:test'
import { bundle } from '../../../test/bundle'
import { openClassroom } from '../../../test/classroom'
import { TEX_COMMANDS } from '../shared/drawable-tex'

declare const kit: typeof import('./question-text')
declare let typesetFormula: (tex: string, display: boolean) => HTMLElement

test('formulas in a text are typeset by a script that comes with the first of them', async () => {
  const room = await openClassroom()
  const page = await room.page('login')
  await page.evaluate((await bundle(`export * from './question-text'`, __dirname)).script)

  /** What stands there: texts, and formulas as [TeX, is it a display]. */
  const show = (text: unknown) =>
    page.evaluate((text) => {
      const element = document.createElement('p')
      kit.renderDesktopQuestionText(element, text)
      return [...element.childNodes].map((node) => {
        if (!(node instanceof Element)) return node.textContent
        const tex = node.querySelector('[data-latex]')?.getAttribute('data-latex') ?? ''
        return node.querySelector('svg path') && [tex, node.hasAttribute('display')]
      })
    }, text)
  const scripts = () => page.locator('script[src*=typesetter]').count()

  assert.deepEqual([await show(undefined), await show('一支 5$ 的笔 <b>'), await scripts()], [[], ['一支 5$ 的笔 <b>'], 0])
  await page.evaluate(() => document.addEventListener('desktop-question-math-ready', () => (document.title = 'ready')))
  // The formula's place is free until then.
  assert.deepEqual(await show('a $x^2$ b'), ['a ', null, ' b'])
  await show('$y$')
  await page.evaluate(() => {
    document.body.innerHTML = '<div id="area">早些时候的 $z$</div>'
    kit.typesetFormulas(document.body)
  })
  await page.waitForFunction(() => document.title === 'ready')
  assert.equal(await scripts(), 1)
  await page.locator('#area svg').waitFor()

  const long = 'x'.repeat(1000)
  const shown: [text: string, parts: unknown[]][] = [
    ['a $x^2$ b', ['a ', ['x^2', false], ' b']],
    [
      '\\(a\n+b\\)\\[c\\]$$d\n$$',
      [
        ['a\n+b', false],
        ['c', true],
        ['d\n', true],
      ],
    ],
    ['共 5$，找回 2$。', ['共 5', ['，找回 2', false], '。']],
    ['共 5$\n找回 2$', ['共 5$\n找回 2$']],
    [`$${long}$，$${long}x$`, [[long, false], '，', `$${long}x$`]],
    ['$\\frac{1}$ $\\nothing$', ['$\\frac{1}$', ' ', '$\\nothing$']],
    // Each would hold the page up for ever.
    ...['{array}{*{999999999}{c}}', '{alignedat}[t]{999999999}', '{xalignat}{999}'].map((table): [string, string[]] => [
      `$\\begin${table}a\\end{array}$`,
      [`$\\begin${table}a\\end{array}$`],
    ]),
    ['$\\def\\frac{}1$$\\frac12$', ['$\\def\\frac{}1$', ['\\frac12', false]]],
  ]
  for (const [text, parts] of shown) assert.deepEqual(await show(text), parts)
  const foreign = await page.evaluate(() => {
    const drawn = typesetFormula('\\mmlToken{mi}[href="https://x.example" style="color: red"]{x}', false)
    return drawn.querySelectorAll('a, g[style]').length
  })
  assert.equal(foreign, 0)

  // As textbooks write them. What fails stays as it was written.
  const textbook = String.raw`\bm{a} \textcircled{1} \textcircled{+} \wideparen{AB} \parallelogram \xrightleftharpoons[a]{b} \begin{dcases}a\end{dcases} \begin{array}{r}1\\\cline{1-1}2\end{array} \left\{ \begin{align}x&=1\\y&=2\end{align} \right. \left[\begin{gather*}a\\b\end{gather*}\right] \left\{\begin{eqnarray}x&=&1\end{eqnarray}\right. a \textless b \textbar c \left { a \right } \underline{} \left\textbar{} x-2 \right\textbar^2 \uline{~~}`
  const unknown = await page.evaluate((tex) => typesetFormula(tex, false).querySelectorAll('[data-mjx-error]').length, textbook)
  assert.equal(unknown, 0)
  const unable = await page.evaluate(
    (names) =>
      names.filter((name) => {
        try {
          return !typesetFormula(`\\sum\\${name} {a} {b}`, false)
        } catch {
          return true
        }
      }),
    TEX_COMMANDS,
  )
  assert.deepEqual(unable, [], 'pictures of formulas are left out where only these commands are in them')
  const percents = await page.evaluate(() => typesetFormula('20% + 5\\%', false).querySelectorAll('[data-latex="\\\\%"]').length)
  assert.equal(percents, 2)

  const sides = await page.evaluate(() => {
    const element = document.createElement('p')
    element.style.cssText = 'position: fixed; width: 300px'
    document.body.append(element)
    kit.renderDesktopQuestionText(element, `和是 $${Array(30).fill('12').join('+')}$`)
    return [element.scrollWidth, element.clientWidth]
  })
  assert.equal(sides[0], sides[1], 'a long formula goes on in the next line')

  // Whole areas: whatever lies in them, however long it is, and code as it was written.
  const areas = await page.evaluate((long) => {
    const area = document.createElement('div')
    const show = (html: string) => {
      area.innerHTML = html
      kit.typesetFormulas(area)
      kit.typesetFormulas(area)
      for (const formula of area.querySelectorAll('mjx-container')) {
        const place = formula.hasAttribute('display') ? 'alone: ' : ''
        formula.replaceWith(`[${place}${formula.querySelector('[data-latex]')?.getAttribute('data-latex')?.slice(0, 20)}]`)
      }
      return area.innerHTML.replace(/<.?mjx-dollar>/g, '')
    }
    return [
      '<p>若 $a&lt;b$，<b>则 \\(b&gt;a\\)</b></p><pre>$x$</pre><code>\\(y\\)</code>',
      `<td>$${long}$</td>`,
      '一支 \\$5，两支 \\$9',
      '\\begin{cases}x\\end{cases} 和 $\\nothing$',
      '一半是 <math><mfrac><mn>1</mn><mn>2</mn></mfrac></math>',
      // Banks write formulas as displays wherever they stand.
      '距$$A$$<b>地</b>，<span>$$B$$</span>地<math display="block"><mi>C</mi></math>。<p>$$D$$ \\[E\\]</p>得<br>$$F$$<br><br>$$G\\tag{1}$$ 是',
      // Prices are no formulas.
      'It takes $13,500 in revenue a month and costs about $400, US$5/$6, where $x$ or $ y $ is left, or $ 7 and $ 8',
      '甲：$x $ 或 $2 \\text{cm} $，若$a$2，则$b$',
      // Some give a result as bare TeX.
      "得4\\sqrt{3}，即 \\frac {1} {\\sqrt{2}}x^2。$e^{x}'$ 选\\boxed{B}",
    ].map(show)
  }, `${long}y`)
  assert.deepEqual(areas, [
    '<p>若 [a&lt;b]，<b>则 [b&gt;a]</b></p><pre>$x$</pre><code>\\(y\\)</code>',
    `[${'x'.repeat(20)}]`,
    '一支 $5，两支 $9',
    '[\\begin{cases}x\\end{c] 和 $\\nothing$',
    '一半是 [undefined]',
    '距[A]<b>地</b>，<span>[B]</span>地[undefined]。<p>[alone: D] [alone: E]</p>得<br>[alone: F]<br>[alone: G\\tag{1}] 是',
    'It takes $13,500 in revenue a month and costs about $400, US$5/$6, where [x] or [ y ] is left, or $ 7 and $ 8',
    '甲：[x ] 或 [2 \\text{cm} ]，若[a]2，则[b]',
    "得4[\\sqrt{3}]，即 [\\frac {1} {\\sqrt{2}}]。[e^{x}{}'] 选[\\boxed{B}]",
  ])

  // The oldest of more than 128 formulas is forgotten.
  await page.evaluate(() => {
    const typeset = typesetFormula
    typesetFormula = (tex, display) => {
      document.title += ` ${tex}`
      return typeset(tex, display)
    }
    document.title = ''
  })
  const numbers = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => `$${from + index}$`).join(' ')
  await show(numbers(1, 128))
  await page.evaluate(() => (document.title = ''))
  await show(`${numbers(1, 129)} $2$ $1$`)
  assert.equal(await page.title(), '129 1')
})
