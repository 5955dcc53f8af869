import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaMoment } from '../../desktop/shared/china-time'
import { normalizeSettings } from '../../display-settings/shared/desktop-settings'
import { courseRows, moduleRows, questionHeading, rankingWeek } from './module-rows'
import type { WallpaperData } from './wallpaper-data'

const day = (data: Partial<WallpaperData>) => ({ authenticated: true, date: '2026-09-02', preferences: normalizeSettings(), data })

test('a question shows its answer first, once the teacher shows it, and two options to a row', () => {
  const picture = 'data:image/png;base64,AAAA'
  const question = {
    index: 1,
    total: 3,
    subject: '数学',
    type: 'single',
    text: '2+2=?',
    options: ['3', '4', '5'].map((text, index) => ({ key: 'ABC'[index], text })),
    images: [picture, 'https://elsewhere.example/a.png'],
    assetCount: 2,
  }
  const contents = (shown: object) =>
    moduleRows(day({ questions: { ...question, ...shown } })).questions.map((row) => row.image ?? row.content)
  const rest = ['2+2=?', picture, '配图暂未加载，可在答题中心查看完整题目', 'A. 3      B. 4', 'C. 5']
  assert.deepEqual(contents({}), rest)
  const drawn = moduleRows(day({ questions: { ...question, options: [{ key: 'A', text: '正方形', image: picture }] } })).questions
  assert.deepEqual(drawn.at(-1)?.choices, [{ key: 'A. 正方形', image: picture }])
  assert.deepEqual(contents({ answerShown: true, answer: '', explanation: '数一数' }), ['未提供', '数一数', ...rest])
  assert.deepEqual(questionHeading(question), { number: '第2/3题', state: '数学 · 单选题 · 答案由老师控制显示' })
})

test('who cleans is listed by place, after whoever is in charge', () => {
  const duty = [
    { name: '王一诺', area: '走廊' },
    { name: '李沐辰', area: '' },
    { name: '张雨桐', area: '走廊' },
  ]
  assert.deepEqual(moduleRows(day({ duty, dutyLeader: '陈思远' })).duty, [
    { title: '负责人', content: '陈思远' },
    { title: '走廊', content: '王一诺、张雨桐' },
    { title: '值日', content: '李沐辰' },
  ])
})

test('lessons follow the clock, and those of another day are left out', () => {
  const courses = [
    { period: '第一节', subject: '语文', start: '08:00', end: '08:40' },
    { period: '第二节', subject: '数学', start: '08:50', end: '09:30' },
  ]
  const states = (date: string, clock: string) => courseRows(day({ courses }), chinaMoment(date, clock)).map(({ state }) => state)
  assert.deepEqual(states('2026-09-02', '08:39'), ['active', ''])
  assert.deepEqual(states('2026-09-02', '08:40'), ['past', 'next'])
  assert.deepEqual(states('2026-09-03', '08:40'), [])
})

test('the rankings name their week', () => {
  for (const [date, range] of [
    ['2024-10-06', '9.30—10.6'],
    ['2024-10-07', '10.7—13'],
    ['2024-11-03', '10.28—11.3'],
  ] as const)
    assert.equal(rankingWeek(chinaMoment(date, '07:00')).range, range)
})
