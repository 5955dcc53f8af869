import assert from 'node:assert/strict'
import { test } from 'node:test'
import { printedPoints } from './printed-points'

test('a question is worth what its own words say', () => {
  for (const [question, points] of [
    ['17.（ 12分）已知数列。\n(1) 求通项；（4分）\n(2) 求和。（8分）', 12],
    ['1. $(5$ 分 $) i(2+3 i)=$', 5],
    ['短文改错（共10小题；每小题1.5分，满分15分）', 15],
    ['现代文阅读（9分，每小题3分）\n1．（9分）阅读下面的文字，完成（1）～（3）题。', 9],
    ['41．阅读材料，完成下列要求。（25分）\n材料一', 25],
    // The parts count where the whole says nothing.
    ['已知函数。\n（1）求 a；（4分）\n（2）证明。（8.5分）', 12.5],
    ['降水分为蓝水和绿水。\n6．（4分）下列正确的是\n7．（4分）下列错误的是（ ）', 8],
    // These are no points.
    ['跑完全程用了（5分钟），甲队得 3 分（平局得1分）', undefined],
    ['1+1=（ ）', undefined],
  ] as const)
    assert.equal(printedPoints(question), points, question)
})
