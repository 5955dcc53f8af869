import { createHash } from 'node:crypto'
import { png } from './png'

// The questions that the sample school's teachers send and that its libraries offer: enough to see pictures, formulas,
// tables and long texts.

const [PAPER, LINE, GREEN, PALE, SUN] = ['ffffff', '4c5f58', '0f7b5f', 'e2f2ec', 'f0b429'] as const

/** A sheet of squares, of which some are coloured. */
const squares = (columns: number, rows: number, coloured: number, size = 90) =>
  png(columns * size + 3, rows * size + 3, (x, y) => {
    if (x % size < 3 || y % size < 3) return LINE
    return Math.floor(y / size) * columns + Math.floor(x / size) < coloured ? GREEN : PAPER
  })

/** How many books each class has read. */
const bars = (values: number[], width = 80) =>
  png(values.length * width * 2 + width, 330, (x, y) => {
    if (y > 320 || x < 4) return LINE
    if (y % 32 < 2) return 'dfe7e3'
    const value = values[Math.floor(x / width / 2)]
    const isBar = Math.floor(x / width) % 2 === 1 && value !== undefined && 320 - y < value * 32
    return isBar ? (value === Math.max(...values) ? SUN : GREEN) : PAPER
  })

/** A garden beside a wall. */
const garden = () =>
  png(520, 300, (x, y) => {
    if (y < 26) return (x + y) % 26 < 3 ? LINE : 'c9d3ce'
    const isInside = x > 60 && x < 460 && y < 250
    const isFence = x > 54 && x < 466 && y < 256 && !isInside
    return isFence ? GREEN : isInside ? PALE : PAPER
  })

/** Sheets with more and more squares coloured: what a class can practise with for a while. */
const SHEETS = Array.from({ length: 24 }, (_, index) => {
  const columns = 3 + (index % 4)
  return { name: `sheet${index + 1}`, columns, all: 2 * columns, coloured: 1 + ((index * 5) % (2 * columns - 1)) }
})

export const PICTURES: Readonly<Record<string, Buffer>> = {
  squares: squares(4, 2, 3),
  bars: bars([6, 9, 4, 7]),
  garden: garden(),
  ...Object.fromEntries(SHEETS.map(({ name, columns, coloured }) => [name, squares(columns, 2, coloured, 60)])),
}
export const digestOf = (name: string) =>
  createHash('sha256')
    .update(PICTURES[name] ?? '')
    .digest('hex')

export interface SampleQuestion {
  type: string
  text: string
  /** With its layout; `{squares}` stands for a picture. */
  html?: string
  picture?: string
  options?: string[]
  /** The options come without letters, as where a teacher has only typed them. */
  hasNoLetters?: true
  answer: string
  explanation?: string
  point: string
}

export const QUESTIONS: readonly SampleQuestion[] = [
  {
    type: 'single',
    text: '看图：涂色部分占这张纸的几分之几？',
    picture: 'squares',
    options: ['$\\frac{1}{3}$', '$\\frac{3}{8}$', '$\\frac{3}{5}$', '$\\frac{5}{8}$'],
    answer: 'B',
    explanation: '把这张纸平均分成 $8$ 份，涂色的有 $3$ 份，就是 $\\frac{3}{8}$。',
    point: '分数的初步认识',
  },
  {
    type: 'single',
    text: '李老师要给长 $24$ 米、宽 $18$ 米的长方形菜地围一圈篱笆，至少需要多少米？',
    options: ['$42$ 米', '$66$ 米', '$84$ 米', '$432$ 米'],
    answer: 'C',
    explanation: '周长 $= (24 + 18) \\times 2 = 84$（米）。',
    point: '长方形的周长',
  },
  {
    type: 'fill',
    text: '计算：$\\frac{2}{7} + \\frac{3}{7} = $ ____',
    answer: '$\\frac{5}{7}$',
    explanation: '分母相同，只把分子相加：$\\frac{2 + 3}{7} = \\frac{5}{7}$。',
    point: '分数的初步认识',
  },
  {
    type: 'single',
    text: '下面是四个班上周读完的图书数量。三年级二班比三年级三班多读几本？',
    html: '<p>下面是四个班上周读完的图书数量。三年级二班比三年级三班多读几本？</p><table><tr><th>班级</th><th>一班</th><th>二班</th><th>三班</th><th>四班</th></tr><tr><td>本数</td><td>6</td><td>9</td><td>4</td><td>7</td></tr></table><p>{bars}</p><p>A．3 本　 B．4 本　 C．5 本　 D．13 本</p>',
    options: ['3 本', '4 本', '5 本', '13 本'],
    answer: 'C',
    explanation: '$9 - 4 = 5$（本）。',
    point: '统计表',
  },
  {
    type: 'open_ended',
    text: '王叔叔用 $30$ 米长的篱笆，靠着一面墙围一块长方形的菜地（墙那一边不用篱笆）。长和宽都是整米数，怎样围面积最大？把你试过的围法列成表，再说说你发现了什么。',
    picture: 'garden',
    answer: '长 $16$ 米或 $14$ 米时面积最大，是 $112$ 平方米。',
    explanation: '长 $+$ 宽 $\\times 2 = 30$。宽 $7$ 米时长 $16$ 米，面积 $112$ 平方米；宽 $8$ 米时长 $14$ 米，面积也是 $112$ 平方米。',
    point: '长方形的面积',
  },
  {
    type: 'truefalse',
    text: '一个四位数乘一位数，积一定是五位数。',
    answer: '错误',
    explanation: '例如 $1000 \\times 2 = 2000$，积还是四位数。',
    point: '多位数乘一位数',
  },
]

/** The topic by which a teacher chooses the questions of `TYPED`. */
export const AS_TYPED = '原样录入的题目'

/** Questions as they come out of teachers' editors, banks and phones, with all that stands in them there. */
export const TYPED: readonly SampleQuestion[] = [
  {
    type: 'single',
    text: '光每秒大约走 3&times;10<sup>8</sup> 米，水的化学式是 H<sub>2</sub>O。2015 年小明走了 10<sup>3</sup> 米，合多少千米？',
    options: ['10<sup>-3</sup> 千米', '1 千米', '10<sup>2</sup> 千米', '3&times;10<sup>3</sup> 千米'],
    answer: 'B',
    explanation: '10<sup>3</sup> 米 = 1000 米 = 1 千米。',
    point: AS_TYPED,
  },
  {
    type: 'single',
    text: 'If a<b and b>c, which of the following statements is always true on Monday, Wednesday and Saturday?',
    options: ['a<c', 'b is the largest', 'List<String> is a number', 'a>c and b<c'],
    answer: 'B',
    explanation: 'Because a<b and b>c, nothing is larger than b.',
    point: AS_TYPED,
  },
  {
    type: 'single',
    text: '哪一幅图的涂色部分表示<u>八分之三</u>？',
    options: ['{squares}', '{sheet2}', '{sheet3}', '{sheet5}'],
    answer: 'A',
    explanation: '看第一幅图：{squares}',
    point: AS_TYPED,
  },
  {
    type: 'single',
    text: '下表是两门课的成绩，划线的是谁的数学成绩？',
    html:
      '<h3>成绩表</h3><p><font color="red">下表</font>是两门课的成绩，<u>划线</u>的是谁的<a href="https://school.example">数学</a>成绩？</p>' +
      '<table border="1"><tr><th rowspan="2">姓名</th><th colspan="2">成绩</th></tr><tr><th>语文</th><th>数学</th></tr>' +
      '<tr><td>李明</td><td>92</td><td>88</td></tr><tr><td>王芳</td><td>85</td><td><u>97</u></td></tr></table>' +
      '<pre>说明：满分 100 分，a<b 时取 b</pre><p>A．李明&emsp;B．王芳</p><o:p>&nbsp;</o:p><script>alert(1)</script>',
    options: ['李明', '王芳'],
    answer: '<b>B</b>',
    explanation: '<p>看“数学”一列，<u>97</u> 在<b>王芳</b>一行。</p>',
    point: AS_TYPED,
  },
  {
    type: 'single',
    text: '在$\\parallelogram ABCD$中，$\\wideparen{AB}$，$\\bm{a}$，由$\\textcircled{1}\\begin{dcases}x+y=5\\\\\\frac{x}{2}-y=1\\end{dcases}$，$f(x)=20%$，竖式$\\begin{array}{r}23\\\\\\times\\ 4\\\\\\cline{1-1}92\\end{array}$，求$x$。',
    options: ['$x=4$', '$x=20\\%$', '$\\ce{N2 + 3H2}\\xrightleftharpoons[催化剂]{高温}\\ce{2NH3}$', '$\\textcircled{2}$ 无解'],
    answer: 'A',
    explanation: '由$\\textcircled{1}$得$x=4$，$y=1$。',
    point: AS_TYPED,
  },
  {
    type: 'fill',
    text: '阅读 https://school.example/library/2026/autumn/reading-list.html?grade=3&term=1 上的短文，用一个英语单词填空：The children are ____________________________________ in the classroom on Wednesday.',
    answer: 'reading',
    explanation: 'be + doing',
    point: AS_TYPED,
  },
  {
    type: 'single',
    text: '$10$、$12$ 和 $14$ 里，哪个数是 $3$ 的倍数？',
    options: ['$10$', '$12$', '$14$'],
    hasNoLetters: true,
    answer: '<p>B</p>',
    explanation: '$12 = 3 \\times 4$',
    point: AS_TYPED,
  },
  {
    type: 'single',
    text: '由$\\left\\{ \\begin{align}\n  & x+y=5 \\\\ \n & x-y=1 \\\\ \n\\end{align} \\right.$得$x$是多少？',
    options: ['$1$', '$2$', '$\\left\\{ \\begin{gather} x=3 \\\\ y=2 \\end{gather} \\right.$', '$4$'],
    answer: 'C',
    explanation: '两式相加：$\\left\\{ \\begin{eqnarray} 2x &=& 6 \\\\ x &=& 3 \\end{eqnarray} \\right.$',
    point: AS_TYPED,
  },
  {
    type: 'single',
    text:
      '“小溪唱着<span style="text-emphasis: dot">欢快</span>的歌，绕过<span style="text-decoration: underline wavy">沉睡</span>的村庄。”' +
      '村庄占地 2 km<span style="vertical-align: super">2</span>。加点的词可以换成<u>&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;&nbsp;</u>，' +
      '<span style="background: url(https://school.example/seen.png)">画波浪线的词</span>不变。',
    options: ['<span style="text-decoration: underline">愉快</span>', '安静', '缓慢', '响亮'],
    answer: 'A',
    explanation: '“欢快”和“愉快”意思相近。',
    point: AS_TYPED,
  },
  {
    type: 'single',
    text: '网页中的<table>标签用来画表格。哪个标签用来换行？',
    options: ['<table>', '<p>', '<br>', '<img>'],
    answer: 'C',
    explanation: '<br>',
    point: AS_TYPED,
  },
  {
    type: 'single',
    text: '一个星期有几天？ A. B. C. D.',
    html: '<p>一个星期有几天？</p><p>A.&emsp;B.&emsp;C.&emsp;D.</p>',
    options: ['5 天', '6 天', '7 天', '8 天'],
    answer: 'C',
    explanation: '星期一到星期日，一共 7 天。',
    point: AS_TYPED,
  },
  {
    type: 'fill',
    text: '1 小时 = ____ 分钟',
    html: '<p><br></p>',
    answer: '60',
    explanation: '<p><br></p>',
    point: AS_TYPED,
  },
]
/** Puts pictures where `{squares}` stands for one. */
export const withPictures = (written: string, place: (name: string) => string): string =>
  written.replace(/\{(\w+)\}/g, (whole, name: string) => (name in PICTURES ? `<img alt="x>0" src="${place(name)}">` : whole))

export const optionsOf = ({ options = [], hasNoLetters }: Pick<SampleQuestion, 'options' | 'hasNoLetters'>) =>
  options.map((text, index) => ({ ...(!hasNoLetters && { key: 'ABCDEF'[index] }), text }))

const part = (coloured: number, all: number) => `$\\frac{${coloured}}{${all}}$`

/** Questions with a picture each, all answered with one letter. */
export const PRACTICE: readonly SampleQuestion[] = SHEETS.map(({ name, all, coloured }, index) => {
  const wrong = [part(coloured, all - coloured), part(all - coloured, all), part(coloured + 1, all + 1)].filter(
    (option, at, options) => option !== part(coloured, all) && options.indexOf(option) === at,
  )
  const place = index % (wrong.length + 1)
  return {
    type: 'single',
    text: `第 ${index + 1} 张纸：涂色部分占整张纸的几分之几？`,
    picture: name,
    options: [...wrong.slice(0, place), part(coloured, all), ...wrong.slice(place)],
    answer: 'ABCD'[place] ?? 'A',
    explanation: `平均分成 $${all}$ 份，涂色的有 $${coloured}$ 份。`,
    point: '分数的初步认识',
  }
})

/** All that a lesson can be sent, by number: at the end some that a class turns over quickly, with a picture each. */
export const LESSON: readonly SampleQuestion[] = [...QUESTIONS, ...TYPED, ...PRACTICE.slice(0, 5)]

/** What the class's teachers have put into their library. */
export const UPLOADED = [...PRACTICE, ...TYPED]
