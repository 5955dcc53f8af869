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

export const optionsOf = ({ options }: SampleQuestion) => options?.map((text, index) => ({ key: 'ABCDEF'[index] ?? '', text })) ?? []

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
