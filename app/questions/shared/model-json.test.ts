import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readModelJson } from './model-json'

const { raw } = String

test("a model's record is read however its texts are written", () => {
  for (const [written, said] of [
    // Single backslashes: JSON knows some of these signs, and means something else.
    [raw`$\frac{1}{2}\times\sqrt{x}\neq\beta\;\rho$`, raw`$\frac{1}{2}\times\sqrt{x}\neq\beta\;\rho$`],
    [raw`$\\frac{1}{2}\\times x$\n得 $\\nu$`, `${raw`$\frac{1}{2}\times x$`}\n${raw`得 $\nu$`}`],
    [raw`$h\nu$，所以\nu=2，$$\nx=3$$`, `${raw`$h\nu$，所以`}\nu=2，$$\nx=3$$`],
    [raw`\begin{cases}x=1\\y=2\\\frac{z}{2}=3\end{cases}`, raw`\begin{cases}x=1\\y=2\\\frac{z}{2}=3\end{cases}`],
    [raw`\\begin{cases}x=1\\\\y=2\\end{cases}`, raw`\begin{cases}x=1\\y=2\end{cases}`],
    [raw`\\frac{1}{2}\times 3`, raw`\frac{1}{2}\times 3`],
    [raw`$$\nu=\frac{c}{\lambda}\tag{1}$$`, raw`$$\nu=\frac{c}{\lambda}\tag{1}$$`],
    // Here the lines begin with u.
    [raw`$$\\begin{cases}\nu+v=3\\\\\nu-v=1\n\\end{cases}$$`, `$$\\begin{cases}\nu+v=3\\\\\nu-v=1\n\\end{cases}$$`],
    ['他写"对"，又写"错", 再写\\"对\\"。', '他写"对"，又写"错", 再写"对"。'],
    ['应写"对"，"错"没有分。', '应写"对"，"错"没有分。'],
    ['一行\n\t又一行\\u3002', '一行\n\t又一行。'],
  ]) {
    const record = { text: said, list: [said, said], more: { text: said }, score: 8 }
    assert.deepEqual(
      readModelJson(`{"text": "${written}", "list": ["${written}", "${written}"], "more": {"text": "${written}"}, "score": 8,}`),
      record,
    )
  }
})

test('a record is read whole, whoever has taught the model its signs', () => {
  const record = { owner: { name: '张三' }, score: 8, isSure: true, steps: ['对', '错'], note: null }
  for (const written of [
    '{\n  // 先看姓名\n  "owner": {"name": "张三"}, "score": 8, /* 满分 12 */\n  "isSure": true, "steps": ["对", "错"], "note": null // 没有\n}',
    '{“owner”：{“name”：“张三”}，“score”：8，“isSure”：true，“steps”：[“对”，“错”]，“note”：null}',
    "{'owner': {'name': '张三'}, 'score': 8, 'isSure': True, 'steps': ['对', '错'], 'note': None}",
    '只输出 {owner:{name,school},score}：{owner: {"name": "张三"}, score: 8, isSure: true, steps: ["对", "错"], note: null}',
  ])
    assert.deepEqual(readModelJson(written), record, written)
})

test('a record is found among thoughts and words, and nothing is made of half a record or of two', () => {
  const record = raw`{"score": 8, "feedback": "$\frac{1}{2}$"}`
  for (const answer of [
    `<think>{"score": 3}？不对。</think>\n${record}`,
    `先想一想：{"score": 3}</think>${record}`,
    `<|im_start|><think>{"score": 3}</think>${record}`,
    `<|begin_of_box|>${record}<|end_of_box|>`,
    `网页中的 {color: red} 和 {name: string}：${record} 又如 {width: 10}`,
    `批改 $\\frac{1}{2}$ 如下：\n\`\`\`json\n${record}\n\`\`\`\n集合 {"甲"} 写得好。`,
  ])
    assert.deepEqual(readModelJson(answer), { score: 8, feedback: raw`$\frac{1}{2}$` }, answer)

  const refused = [
    '抱歉，我不能批改。',
    `<think>${record}`,
    `${record}更正：{"score": 6}`,
    `${record}更正：{"score": 6`,
    `[${record},${record}]`,
    '{"score":8,"score":6}',
  ]
  for (let length = 1; length < record.length; length++) refused.push(record.slice(0, length))
  for (const answer of refused) assert.throws(() => readModelJson(answer), answer)
})
