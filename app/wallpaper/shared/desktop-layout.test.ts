import assert from 'node:assert/strict'
import { test } from 'node:test'
import { homework, missingHomework } from '../../class-data/shared/homework'
import { lessonsOfDay } from '../../class-data/shared/lessons'
import { readTimes } from '../../class-data/shared/row-times'
import { birthdays, praise } from '../../class-data/shared/students'
import { chinaMoment } from '../../desktop/shared/china-time'
import { rows } from '../../desktop/shared/read'
import { attendanceDuration, attendanceGroups } from './attendance-groups'
import { courseGridLayout } from './course-grid'
import { desktopLayout, displayState } from './desktop-layout'
import { noticeDeadline, selectNotices } from './notice-choice'
import { surfacePalette } from './surface-palette'

// Monday is 2 March 2026.
const on = (day: string, time = '10:00') => chinaMoment(`2026-03-${day}`, time)
const monday = on('02')

test('a notice leaves an hour after it came, or when it says so', () => {
  const cases: [row: object, time: string | undefined, preferences?: object][] = [
    [{ receivedAt: '2026-03-02T02:00:00.000Z', created_at: '2026-03-02 07:00:00' }, '11:00'],
    [{ created_at: '2026-03-02 10:00:00', expires_at: '2026-03-02 10:30:00' }, '10:30'],
    [{ receivedAt: '2026-03-02', createdAt: '2026-03-02 10:00' }, '11:00'],
    [{ createdAt: '2026-03-02 10:00' }, '10:05', { noticeRetentionMode: 'custom', noticeRetentionMinutes: 5 }],
    [{ createdAt: '2026-03-02' }, undefined],
  ]
  for (const [row, time, preferences] of cases)
    assert.equal(noticeDeadline(readTimes(row), preferences), time ? on('02', time) : 0, JSON.stringify(row))
})

test('what is still to do stays above the newest notices', () => {
  const notice = (id: number, createdAt?: string) => ({ id, kind: 'notice', createdAt })
  const items = [
    notice(1, '2026-03-02 08:00'),
    notice(2, '2026-03-01T23:59:00Z'),
    { id: 3, kind: 'todo' },
    notice(4),
    notice(5, '2026-03-02 09:00'),
    { id: 6, source: '班级待办' },
    notice(7, '2026-03-02 07:00'),
    notice(8, 'soon'),
  ]
  const ids = (limit?: unknown) => selectNotices(items, limit).map(({ id }) => id)
  assert.deepEqual(ids('3'), [3, 6, 5, 1, 2])
  assert.deepEqual(ids(100), [3, 6, 5, 1, 2, 7, 4])
})

test('attendance tells once for each pupil how long they are away', () => {
  const durations: [row: object, text: string][] = [
    [{ durationLabel: '两天', durationMinutes: 5 }, '两天'],
    [{ attendance_unit: 'period', period_count: '2', period: '上午' }, '2节'],
    [{ period_label: '上午请假', duration_minutes: 90 }, '上午'],
    [{ period: '今日请假', durationMinutes: 90 }, '1小时30分'],
    [{ durationMinutes: 2880 }, '2天'],
    [{ durationMinutes: 120 }, '2小时'],
    [{ durationMinutes: 45 }, '45分钟'],
    [{ period: '待核实', periodCount: 3 }, '3节'],
    [{ periodCount: -1 }, ''],
  ]
  for (const [row, text] of durations) assert.equal(attendanceDuration(row), text, JSON.stringify(row))

  const leaves = [
    { name: '王一诺', period: '上午' },
    { name: '李沐辰' },
    { name: '王一诺', period: '下午' },
    { name: '王一诺', period: '上午' },
    { name: ' ' },
  ]
  assert.deepEqual(attendanceGroups(leaves, [], true), [
    {
      group: 'leave',
      title: '请假',
      students: [
        { name: '王一诺', duration: '上午 / 下午' },
        { name: '李沐辰', duration: '' },
      ],
      names: ['王一诺', '李沐辰'],
      content: '王一诺、李沐辰',
    },
    { group: 'absence', title: '缺勤', students: [], names: [], content: '待同步' },
  ])
  assert.deepEqual(attendanceGroups([], [{ name: '' }], true), [])
})

test('the wallpaper shows what has something to say and tells why the rest is empty', () => {
  const data = {
    ranking: [{ points: 0 }],
    schoolRanking: [{ points: '3' }],
    duty: [],
    dutyLeader: '王一诺',
    homework: [{}],
    praise: 'none',
  }
  const layout = (preferences: object, more: object = {}) => desktopLayout({ preferences, data, ...more })
  const shown = (preferences: object) => Object.entries(layout(preferences).visible).flatMap(([id, visible]) => (visible ? [id] : []))

  assert.deepEqual(shown({ modules: { schoolRanking: true } }), ['clock', 'homework', 'schoolRanking', 'duty', 'safety'])
  const custom = shown({ layoutMode: 'custom', modules: { bigText: true } })
  assert.deepEqual(
    ['courses', 'ranking', 'bigText'].filter((id) => custom.includes(id)),
    ['courses'],
  )
  assert.ok(shown({ moduleDisplayMode: 'selected' }).includes('ranking'))
  assert.deepEqual(layout({ moduleDisplayMode: 'selected', sideModules: ['birthdays', 'quote'] }).side, [
    'birthdays',
    'duty',
    'praise',
    'checkins',
    'reading',
    'groups',
  ])

  const states = { unavailable: ['periods'], moduleStates: { notices: 'partial', countdown: 'unconfigured', homework: 'unavailable' } }
  const { emptyMessages } = layout({}, states)
  assert.deepEqual(
    [
      emptyMessages.courses,
      emptyMessages.notices,
      emptyMessages.countdown,
      emptyMessages.homework,
      emptyMessages.praise,
      emptyMessages.seats,
    ],
    ['课表待同步', '学校通知待同步', '请先设置倒计时事项、日期和时间', '作业待同步', '暂无表扬记录', '暂无数据'],
  )
  const strangers = layout({}, { authenticated: false }).emptyMessages
  assert.deepEqual([...new Set(Object.values(strangers)), Object.keys(strangers).length], ['请先登录并绑定班级', 22])
})

test('the wallpaper gives way to lessons, but not to a question of the lesson', () => {
  const state = (time: string, data: object, date = '2026-03-02') =>
    displayState({ preferences: { displayMode: 'break_only' }, date, data }, on('02', time))
  const classPeriods = [{ start: '08:10', end: '08:50' }]
  assert.equal(state('08:20', { classPeriods }), 'hidden')
  assert.equal(state('08:20', { courses: classPeriods, questions: {} }), 'question')
  assert.equal(state('08:50', { classPeriods }), 'full')
  assert.equal(state('08:20', { classPeriods: [], courses: classPeriods }), 'full')
  assert.equal(state('08:20', { classPeriods }, '2026-03-01'), 'full')
  assert.equal(state('08:20', {}), 'full')
  assert.equal(displayState({ date: '2026-03-02', data: { classPeriods } }, on('02', '08:20')), 'full')
})

test('text on a coloured surface is legible', () => {
  assert.deepEqual(
    [surfacePalette('#FFFFFF').surface, surfacePalette('navy', 0).surface],
    ['rgba(255, 255, 255, 0.9)', 'rgba(255, 255, 255, 0)'],
  )
  assert.deepEqual([surfacePalette('#ffff00').text, surfacePalette('#123960', '').text], ['#16241f', '#f1f7f3'])
  // Hardly any white over a dark picture.
  assert.deepEqual([surfacePalette('#ffffff', 20, '#203d36').light, surfacePalette('#ffffff', 90, '#203d36').light], [false, true])
})

test('nothing that a server may send breaks the view', () => {
  const at = monday
  const hostile: unknown[] = [
    undefined,
    null,
    '',
    'text',
    0,
    true,
    {},
    [],
    [null],
    [[]],
    ['x', 7],
    { data: null },
    { data: { items: 'x' } },
  ]
  const dates = ['+275760-09-13T00:00:00Z', '9999-99-99', '2026-03-02T99:99Z', 1e99, {}, [], '待定']
  const fields = [
    'id',
    'name',
    'birth_date',
    'praise_date',
    'assign_date',
    'due_date',
    'created_at',
    'receivedAt',
    'expires_at',
    'start_time',
    'points',
    'period_name',
    'status',
  ]
  for (const date of dates) hostile.push([Object.fromEntries(fields.map((field) => [field, date]))])

  for (const one of hostile) {
    const all = rows(one)
    for (const other of [one, all]) {
      lessonsOfDay({ courses: other, periods: other, term: { academicWeekStartDate: '2026-02-23' } }, at)
      homework(other, at)
      missingHomework(other, other, other, at)
      praise(other, other, at)
      birthdays(other, at)
      attendanceGroups(other, other)
      desktopLayout(other)
      desktopLayout({ preferences: other, data: { ranking: other, leaves: other }, moduleStates: other, unavailable: other })
      displayState({ preferences: { displayMode: 'break_only' }, date: '2026-03-02', data: { courses: other } }, at)
    }
    selectNotices(all)
    for (const row of all) noticeDeadline(readTimes(row), one)
  }
})

test('the course grid takes the columns that leave the largest type', () => {
  assert.deepEqual(courseGridLayout(0, 100, 3), { columns: 1, fontSize: 16 })
  assert.equal(courseGridLayout(300, 600, 9).columns, 1)
  assert.deepEqual(courseGridLayout(900, 200, 8), { columns: 4, fontSize: 32 })
})
