import assert from 'node:assert/strict'
import { test } from 'node:test'
import { asMarkup, layoutOf, pictureSources, readWritten, textOf, tidyMarkup } from './markup'

test('a text says the same with its markup and without', () => {
  const texts: [written: string, text: string][] = [
    ['10<sup>3</sup> 米，H<sub>2</sub>O，SO<sub>4</sub><sup>2-</sup>，S<sub>阴影</sub>', '10³ 米，H₂O，SO₄²⁻，S$_{阴影}$'],
    ['3&times;4 &le; 12&nbsp;&#65;&#x4e00;&#0;，AT&T', '3×4 ≤ 12 A一，AT&T'],
    ['&amp;lt;', '&lt;'],
    ['<h3>甲</h3><u>乙</u><font color=red>丙</font><a href="x">丁</a><pre>戊</pre>', '甲\n乙丙丁\n戊\n'],
    ['第一行<div>第二行</div>', '第一行\n第二行\n'],
    ['<table><tr><td><p>甲</p></td><td nowrap>乙</td></tr></table>', '甲\t乙\n'],
    ['<!--StartFragment--><script>若 a<b</script>甲<b class="a>b">乙</b><o:p></o:p><![endif]-->', '甲乙'],
    [
      '一半是 <math><mrow><mfrac><mn>1</mn><msup><mi>x</mi><mn>2</mn></msup></mfrac><mo>&lt;</mo><msqrt><mn>2</mn></msqrt></mrow></math>。',
      '一半是 $\\frac{1}{{x}^{2}}<\\sqrt{2}$。',
    ],
    ['<math><mfrac><mn>5</mn><mi>%</mfrac><mtext>米</mtext></mi>', '$\\frac{5}{\\%}\\text{米}$'],
    ['甲<img src="data:image/png;base64,iVBO', '甲'],
    ['$\\begin{align}\n  & x=1 \\\\ \n\\end{align}$\n乙', '$\\begin{align} & x=1 \\\\ \\end{align}$\n乙'],
    ['10<span style="color: red; vertical-align: super">3</span>，a<font style="vertical-align:sub">n</font>', '10³，aₙ'],
    ['<u>甲</u>是<u>&nbsp;&nbsp;</u>，<span style="text-decoration-line: underline">   </span>', '甲是____，____'],
    ['<table><colgroup><col width=72><col></colgroup><tbody><tr><td>甲<td>乙</table>', '甲乙'],
    ['<span style="font-size: 14px">从别处剪下的一段', '从别处剪下的一段'],
    ['<p><strong>注意</p><p><font color="red">红</p>', '注意\n红\n'],
    ['<p>用<b>还是<strong>？<p>若 a<b>c', '用<b>还是<strong>？\n若 a<b>c'],
  ]
  for (const [written, text] of texts) assert.equal(textOf(written), text)
})

test('signs that only look like markup stay', () => {
  for (const text of [
    'If a<b and b>c',
    'a<b>c',
    '若 a<b 且 c>d',
    'List<String> 和 #include <stdio.h>',
    '用 <script> 标签',
    '看图 <ImageHere> 选',
    '网页中的<table>标签有什么用？<img>和<a href="x.html">呢？',
  ]) {
    assert.deepEqual([textOf(text), layoutOf(text)], [text, ''])
    assert.equal(tidyMarkup(`<p>${text}</p>`), `<p>${text.replace(/</g, '&lt;')}</p>`)
  }
  assert.equal(layoutOf('第一行\n10<sup>3</sup>'), '第一行<br>10<sup>3</sup>')
  const pasted = '<p>由$\\begin{align}<br>x=1\\\\</p> <p class="a">y=2\\end{align}$<br>得</p>'
  assert.equal(tidyMarkup(pasted), '<p>由$\\begin{align} x=1\\\\ y=2\\end{align}$<br>得</p>', 'equations are one formula')
})

/** As banks draw them, with tables in tables. */
const drawn = (...rows: string[]) =>
  `<table cellspacing="-1" style="margin-right:1px"><tbody><tr>${rows.join('</tr><tr>')}</tr></tbody></table>`
const fraction = (above: string, below: string) =>
  drawn(`<td style="border-bottom:1px solid black;padding-bottom:1px">${above}</td>`, `<td>${below}</td>`)

test('blanks and formulas that a bank has drawn with markup are there for everybody who reads the text', () => {
  const square = 'x<span style="vertical-align:super;font-size:90%">2</span>'
  const sign = `<td><div style="background: url('sign.png')"></div></td>`
  const root = drawn(`${sign}<td style="padding:0; border-top: black 1px solid">1−${square}</td>`)
  const katex =
    '<span class="katex"><span class="katex-mathml"><math><semantics><mrow><mfrac><mn>1</mn><mi>x</mi></mfrac></mrow><annotation encoding="application/x-tex">\\frac{1}{x}</annotation></semantics></math></span>' +
    '<span class="katex-html" aria-hidden="true"><span class="base"><span class="strut" style="height:1em"></span><span class="mord">1</span><span class="mord">x</span></span></span></span>'
  const texts: [written: string, text: string][] = [
    [
      'We should <input type="text" class="blank"><input size=4><input size=4> go<input type="hidden" name="a"><input type=radio name="b">',
      'We should ____ ____ ____ go',
    ],
    [
      '地球<!--BA--><div class=\'quizPutTag\' contenteditable="true">&nbsp;</div>（填“可以”）<span class="blank">是</span>',
      '地球____（填“可以”）是',
    ],
    [
      '值为<span class="qml-bk" size="6" style="text-decoration:underline"></span>，<bdo class="mathjye-underline">&nbsp; </bdo>，<span style="width:80px;border-bottom:1px solid"></span>',
      '值为____，____，____',
    ],
    ['填<span class="blank"><span></span>&nbsp;<span></span></span>，<span class="underline"><span></span>是</span>', '填____，是'],
    // Cells in which pupils write are there already.
    ['<div class="blank"><table><tr><td class="blank"></td><td></td></tr></table></div>', '\t\n\n'],
    [`<span>${fraction('5', '9')}</span>÷2${fraction('a&lt;1', '3%')}`, '\\(\\frac{5}{9}\\)÷2\\(\\frac{a<1}{3\\%}\\)'],
    [`y=${fraction(root, fraction('1', '$\\pi$'))}`, 'y=\\(\\frac{\\sqrt{1−x^{2}}}{\\frac{1}{\\pi}}\\)'],
    [drawn('<td>甲</td>', '<td style="border:0;border-top:1px solid">the number</td>'), '\\(\\frac{甲}{\\text{the number}}\\)'],
    ['<img src="a.png" data-latex="$\\frac{a}{b}&lt;1$">，<img src="b.png">', '\\(\\frac{a}{b}<1\\)，□'],
    // Nobody but the bank's own editor can draw these.
    ...['\\frac{1}{2', '\\placeholder{} +1', '\\left( x', '\\begin{cases} x'].map((tex): [string, string] => [
      `<img data-latex="${tex}">`,
      '□',
    ]),
    [`若${katex}，则<span class="katex-html" aria-hidden="true">y</span>`, '若$\\frac{1}{x}$，则y'],
    [
      '<span class="mjx-chtml" data-mathml="<math><mn>1</mn></math>"><span aria-hidden="true"><span>1</span><span class="mjx-line" style="border-bottom: 1px solid"></span></span>' +
        '<span class="MJX_Assistive_MathML"><math><mn>1</mn></math></span></span>',
      '$1$',
    ],
    [drawn('<td><img src="sign.png"></td><td style="border-top:1px solid">2</td>'), '\\(\\sqrt{2}\\)'],
    // What is a table stays one.
    [fraction('甲', '乙').replace('<table', '<table border="1"'), '甲\n乙\n'],
    [fraction('甲</td><td>丙', '乙</td><td>丁'), '甲\t丙\n乙\t丁\n'],
    [fraction('<img src="a.png">', '乙'), '□\n乙\n'],
    [drawn('<td style="border: 1px solid">甲</td>', '<td style="border: 1px solid">乙</td>'), '甲\n乙\n'],
  ]
  for (const [written, text] of texts) assert.equal(textOf(written, '□'), text)
  assert.equal(
    tidyMarkup(
      '<bdo class="mathjye-underpoint">角</bdo>色，<bdo class="mathjye-underline">是</bdo><span style=\'font: "宋体"; border-bottom: 1px solid\'>我</span>',
    ),
    '<span style="text-emphasis: filled dot">角</span>色，<span style="text-decoration: underline">是</span>' +
      `<span style="font: '宋体'; border-bottom: 1px solid; text-decoration: underline">我</span>`,
  )
  assert.equal(tidyMarkup(`<p>${fraction('1', 'a&amp;b')}</p>`), '<p>\\(\\frac{1}{a\\&amp;b}\\)</p>')
  assert.equal(readWritten('5 9', `<p>${fraction('5', '9')}</p>`).text, '\\(\\frac{5}{9}\\)', 'the plain text has lost it')
})

test('what a scanned paper has around its formulas is read as well', () => {
  const paper = String.raw`如下表:

\begin{tabular}{|c|c|c|}
\hline \multirow{2}{*}{\begin{tabular}{c}产业\\结构\end{tabular}} & \multicolumn{2}{|c|}{ 比例 (\%) } \\
\cline { 2 - 3 } & $a&b$ & {$[0,1)$} \\
\hline\end{tabular}

第一行
则 a \textless b，\underline{\quad}。\\`
  assert.equal(
    layoutOf(paper),
    '如下表:<table><tr><td colspan="1" rowspan="2">产业<br>结构</td><td colspan="2" rowspan="1">比例 (%)</td></tr>' +
      '<tr><td colspan="1" rowspan="1">$a&b$</td><td colspan="1" rowspan="1">$[0,1)$</td></tr></table>第一行<br>则 a &lt; b，____。',
  )
  const texts: [written: string, text: string][] = [
    [String.raw`\begin{array}{|c|c|}\hline \text { 组 } & x_1 \\ \hline 1 & 2.5 \\ \hline\end{array}`, '组\t\\(x_1\\)\n1\t2.5\n'],
    [
      String.raw`$\begin{array}{l}\text { 向 } \mathrm{NaBr} \text { 溶液中 } \\ \text { 加氯水 }\end{array}$`,
      '向 \\( \\mathrm{NaBr} \\) 溶液中 加氯水',
    ],
    [
      String.raw`$\begin{array}{r}12\\ \hline 3\end{array}$ 和 $\underline{}$`,
      String.raw`$\begin{array}{r}12\\ \hline 3\end{array}$ 和 $\underline{}$`,
    ],
    [String.raw`<code>\underline{}</code>`, String.raw`\underline{}`],
    [String.raw`\begin{tabular}{cc}\multicolumn{999999999}{c}{宽} & \multirow{999999999}{*}{高}\end{tabular}`, '宽\t高\n'],
    [String.raw`用斜线（\）划掉，C:\\a`, String.raw`用斜线（\）划掉，C:\\a`],
    [
      String.raw`最小是~\uline{~~~~}~．与\emph{x}轴相交，\textbf{不\uline{正确}}的有 80\% 的\ldots{}`,
      '最小是 ____ ．与x轴相交，不正确的有 80% 的…',
    ],
    ["周一~周五每天 3~5 人，``$$53$$个星期日''是星期（~ ~~）", '周一~周五每天 3~5 人，“$$53$$个星期日”是星期（    ）'],
    ['周一~周五 \\uline{~} 人', '周一~周五 ____ 人'],
    ['好吃~~ 约~5 元', '好吃~~ 约~5 元'],
  ]
  for (const [written, text] of texts) assert.equal(textOf(written), text)
  assert.equal(layoutOf(String.raw`\textbf{不\uline{正确}}，\emph{x}`), '<b>不<u>正确</u></b>，<em>x</em>')
  assert.equal(layoutOf('2<sup>3</sup>，\n$$\nx=1\n$$\n得'), '2<sup>3</sup>，<br>$$ x=1 $$<br>得', 'a formula in lines of its own is one')
})

test('an element that stands alone is named', () => {
  for (const name of ['<table>', '<p>', '<br>', '<img>', '</p>', '<b>']) {
    assert.deepEqual(readWritten(name), { text: name, html: '' })
    assert.deepEqual(readWritten(name, `<p>${name}</p>`), {
      text: name,
      html: name === '<table>' || name === '<img>' ? `<p>${name}</p>` : '',
    })
  }
  assert.equal(asMarkup('<br>'), '&lt;br>')
  assert.equal(textOf('网页中的<b>标签有什么用？'), '网页中的<b>标签有什么用？')
  assert.equal(readWritten('', '<img src="/a.png">').html, '<img src="/a.png">')
  assert.deepEqual(readWritten('10<sup>3</sup>', '<p><br></p>'), { text: '10³', html: '10<sup>3</sup>' }, 'editors leave this behind')
})

test('pictures are found where a browser finds them', () => {
  const markup =
    '<img alt="x>0" src="/a.png?a=1&amp;b=2"><IMG data-src="/no.png" SRC=\'/b c.png \'><img src=/d.png><img alt="src=\'/no.png\'">'
  assert.deepEqual(pictureSources(markup), ['/a.png?a=1&b=2', '/b c.png', '/d.png', ''])
  assert.equal(tidyMarkup('<img alt=x src="/a.png?a=1&lang=2">'), '<img src="/a.png?a=1&amp;lang=2" alt="x">')
})

test('markup that is never closed holds nobody up', () => {
  const from = performance.now()
  for (const junk of ['<img ', '<b>', '<i>x</i>', '\\begin{a}', '<script>', '<!--', '<b x="\'', '<a ', '="'])
    textOf(`<a ${junk.repeat(20_000)}<`)
  const [much, nested] = [' '.repeat(50_000), 4000]
  for (const junk of [`<a b${much}c>`, `\\begin{a}${much}b\n\\end{a}`, `${'<sup>'.repeat(nested)}${much}1${'</sup>'.repeat(nested)}`])
    textOf(junk)
  // Careless patterns take minutes for such texts.
  assert.ok(performance.now() - from < 5000)
})
