import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readTimes } from '../../class-data/shared/row-times'
import { chinaMoment } from '../../desktop/shared/china-time'
import * as model from './dynamic-desktop-model'

// Monday is 2 March 2026.
const on = (day: string, time = '10:00') => chinaMoment(`2026-03-${day}`, time)
const monday = on('02')

const PERIODS = [
  { period_name: '早读', start_time: '07:40:00', end_time: '08:00:00', period_type: 'reading' },
  { period_name: '第一节', start_time: '08:10:00', end_time: '08:50:00', period_type: 'class' },
  { period_name: '第 二 节', start_time: '9:00', end_time: '09:40', period_type: 'class' },
  { periodName: '第十一节', startTime: '17:00', endTime: '17:40' },
  { period_name: '第三节', start_time: '10:00', end_time: '10:00', period_type: 'class' },
]
const COURSES = [
  { day_of_week: 1, period_name: '第11节', subject_name: '自习' },
  { day_of_week: '1', period_name: '第1节', subject_name: '语文', week_type: 'all' },
  { day_of_week: 1, period_name: '第2节', subject_name: '美术', week_type: 'single' },
  { day_of_week: 1, period_name: '第2节', subject_name: '音乐', week_type: 'double' },
  { day_of_week: 1, period_name: '第3节', subject_name: '数学' },
  { day_of_week: 5, period_name: '第1节', subject_name: '英语' },
  { dayOfWeek: 7, periodName: '第一节', subjectName: '合唱' },
]

test("today's courses follow the school's bells, whichever way a period is written", () => {
  const day = (at: number) => model.todayCourses(COURSES, PERIODS, at).map(({ start, end, subject }) => `${start}-${end} ${subject}`)
  assert.deepEqual(day(monday), ['08:10-08:50 语文', '09:00-09:40 美术', '17:00-17:40 自习'])
  assert.deepEqual(day(on('06')), ['08:10-08:50 英语'])
  assert.deepEqual(day(on('08', '00:01')), ['08:10-08:50 合唱'])
  assert.deepEqual(day(on('04')), [])

  // Without bells the courses' own times count, and odd and even weeks still share one place.
  const own = [
    { day_of_week: 1, period_name: '第二节', subject_name: '美术', week_type: 'single', start_time: '09:00', end_time: '09:40' },
    { day_of_week: 1, period_name: '第二节', subject_name: '音乐', week_type: 'double', start_time: '09:00', end_time: '09:40' },
    { day_of_week: 1, start_time: '08:10', end_time: '08:50' },
    { day_of_week: 1, period_name: '第三节', subject_name: '数学' },
  ]
  assert.deepEqual(
    model.todayCourses(own, null, monday).map(({ start, subject }) => [start, subject]),
    [
      ['08:10', '未排课'],
      ['09:00', '美术'],
    ],
  )

  const keys = { 第十节: '第10节', 第十二节: '第12节', '第 二十 节': '第20节', 二十三: '23', 第一节: '第1节', 零: '零' }
  for (const [name, key] of Object.entries(keys)) assert.equal(model.periodNameKey(name), key)
})

test('a lesson runs from its first minute until its last has passed', () => {
  const courses = model.todayCourses(COURSES, PERIODS, monday)
  const state = (time: string) => Object.values(model.courseState(courses, on('02', time))).map((row) => row?.subject)
  assert.deepEqual(state('08:00'), [undefined, '语文'])
  assert.deepEqual(state('08:10'), ['语文', '美术'])
  assert.deepEqual(state('08:50'), [undefined, '美术'])
  assert.deepEqual(state('17:39'), ['自习', undefined])
})

test('homework stands from the day it was set until it is due', () => {
  const rows = [
    { id: 1, subject: '语文', description: '背诵', assign_date: '2026-03-02' },
    { id: 2, subject_name: '数学', title: '练习册', created_at: '2026-03-01T16:30:00.000Z', due_date: '2026-03-05T00:00:00+08:00' },
    { id: 3, content: '口语', assign_date: '2026-02-28', due_date: '2026-03-02' },
    { id: 4, content: 'yesterday, without a due date', assign_date: '2026-03-01' },
    { id: 5, content: 'tomorrow', assign_date: '2026-03-03' },
    { id: 6, content: 'closed', assign_date: '2026-03-02', status: 'Completed' },
    { id: 7, subject: 'without content', assign_date: '2026-03-02' },
  ]
  assert.deepEqual(model.homework(rows, monday), [
    { id: '1', subject: '语文', content: '背诵', note: '' },
    { id: '2', subject: '数学', content: '练习册', note: '03/05 截止' },
    { id: '3', subject: '作业', content: '口语', note: '03/02 截止' },
  ])
})

test('only pupils of the class whose missing homework a teacher registered for today are named', () => {
  const students = [
    { id: 1, name: '王一诺', current_class_id: 7 },
    { student_id: '2', student_name: '李沐辰' },
    { id: 3, name: '张雨桐', class_id: 8 },
    { id: 4, name: '刘子墨', status: 'deleted' },
    { name: '没有编号' },
  ]
  const owed = { class_id: 7, status: 'overdue', subject: '语文', description: '手工登记欠交 3月2日', due_date: '2026-03-02' }
  const rows = [
    { ...owed, student_id: 2 },
    { ...owed, student_id: 1 },
    { ...owed, student_id: '1', description: '', title: '语文作业未交' },
    { ...owed, student_id: 1, subject: '数学', due_date: '2026-03-01T16:00:00Z' },
    { ...owed, student_id: 1, subject: '', description: '手工登记欠交' },
    { ...owed, student_id: 1, subject: '英语', description: '系统' },
    { ...owed, student_id: 1, subject: '英语', due_date: '2026-03-01' },
    { ...owed, student_id: 1, subject: '英语', status: 'submitted' },
    { ...owed, student_id: 1, subject: '英语', class_id: 8 },
    { ...owed, student_id: 3 },
    { ...owed, student_id: 4 },
    { ...owed },
  ]
  assert.deepEqual(model.missingHomework(rows, students, '7', monday), [
    { date: '2026-03-02', subject: '数学', count: 1, students: [{ id: '1', name: '王一诺' }] },
    {
      date: '2026-03-02',
      subject: '语文',
      count: 2,
      students: [
        { id: '2', name: '李沐辰' },
        { id: '1', name: '王一诺' },
      ],
    },
  ])
})

test('praise and birthdays are those of the China day', () => {
  const students = [
    { id: 1, name: '王一诺', birth_date: '2016-03-02' },
    { id: 2, student_name: '李沐辰', name: '小李', birthday: '2016-03-01T16:00:00.000Z' },
    { id: 3, name: '张雨桐', birth_date: '2016-03-03' },
    { id: 4, birth_date: '2016-03-02' },
  ]
  assert.deepEqual(model.birthdays(students, on('02', '00:01')), [{ name: '王一诺' }, { name: '李沐辰' }])

  const rows = [
    { praise_date: '2026-03-02', student_id: '2', content: '主动擦黑板' },
    { created_at: '2026-03-02 08:00:00', student_name: '转学生', praise_category: '守纪' },
    { praise_date: '2026-03-02', student_id: 99, content: 'nobody' },
    { praise_date: '2026-03-01', student_id: 1, content: 'yesterday' },
  ]
  assert.deepEqual(model.praise(rows, students, monday), [
    { name: '李沐辰', content: '主动擦黑板' },
    { name: '转学生', content: '守纪' },
  ])
})

test('a notice leaves an hour after it came, or when it says so', () => {
  const cases: [row: object, time: string | undefined, preferences?: object][] = [
    [{ receivedAt: '2026-03-02T02:00:00.000Z', created_at: '2026-03-02 07:00:00' }, '11:00'],
    [{ created_at: '2026-03-02 10:00:00', expires_at: '2026-03-02 10:30:00' }, '10:30'],
    [{ receivedAt: '2026-03-02', createdAt: '2026-03-02 10:00' }, '11:00'],
    [{ createdAt: '2026-03-02 10:00' }, '10:05', { noticeRetentionMode: 'custom', noticeRetentionMinutes: 5 }],
    [{ createdAt: '2026-03-02' }, undefined],
  ]
  for (const [row, time, preferences] of cases)
    assert.equal(model.noticeDeadline(readTimes(row), preferences), time ? on('02', time) : 0, JSON.stringify(row))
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
  const ids = (limit?: unknown) => model.selectNotices(items, limit).map(({ id }) => id)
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
  for (const [row, text] of durations) assert.equal(model.attendanceDuration(row), text, JSON.stringify(row))

  const leaves = [
    { name: '王一诺', period: '上午' },
    { name: '李沐辰' },
    { name: '王一诺', period: '下午' },
    { name: '王一诺', period: '上午' },
    { name: ' ' },
  ]
  assert.deepEqual(model.attendanceGroups(leaves, [], true), [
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
  assert.deepEqual(model.attendanceGroups([], [{ name: '' }], true), [])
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
  const layout = (preferences: object, more: object = {}) => model.desktopLayout({ preferences, data, ...more })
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
    model.displayState({ preferences: { displayMode: 'break_only' }, date, data }, on('02', time))
  const classPeriods = [{ start: '08:10', end: '08:50' }]
  assert.equal(state('08:20', { classPeriods }), 'hidden')
  assert.equal(state('08:20', { courses: classPeriods, questions: {} }), 'question')
  assert.equal(state('08:50', { classPeriods }), 'full')
  assert.equal(state('08:20', { classPeriods: [], courses: classPeriods }), 'full')
  assert.equal(state('08:20', { classPeriods }, '2026-03-01'), 'full')
  assert.equal(state('08:20', {}), 'full')
  assert.equal(model.displayState({ date: '2026-03-02', data: { classPeriods } }, on('02', '08:20')), 'full')
})

test('the course grid takes the columns that leave the largest type', () => {
  assert.deepEqual(model.courseGridLayout(0, 100, 3), { columns: 1, fontSize: 16 })
  assert.equal(model.courseGridLayout(300, 600, 9).columns, 1)
  assert.deepEqual(model.courseGridLayout(900, 200, 8), { columns: 4, fontSize: 32 })
})

test('text on a coloured surface is legible', () => {
  assert.deepEqual(
    [model.surfacePalette('#FFFFFF').surface, model.surfacePalette('navy', 0).surface],
    ['rgba(255, 255, 255, 0.9)', 'rgba(255, 255, 255, 0)'],
  )
  assert.deepEqual([model.surfacePalette('#ffff00').text, model.surfacePalette('#123960', '').text], ['#142536', '#edf4ff'])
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
    const all = model.rows(one)
    for (const other of [one, all]) {
      model.todayCourses(other, other, at)
      model.homework(other, at)
      model.missingHomework(other, other, other, at)
      model.praise(other, other, at)
      model.birthdays(other, at)
      model.attendanceGroups(other, other)
      model.desktopLayout(other)
      model.desktopLayout({ preferences: other, data: { ranking: other, leaves: other }, moduleStates: other, unavailable: other })
      model.displayState({ preferences: { displayMode: 'break_only' }, date: '2026-03-02', data: { courses: other } }, at)
    }
    model.selectNotices(all)
    for (const row of all) model.noticeDeadline(readTimes(row), one)
  }
})

test('rows are found in every form of a reply', () => {
  const found = [{ id: 1 }]
  for (const reply of [
    found,
    { data: found },
    { data: { students: found } },
    { items: found },
    { success: true, data: { total: 1, records: found } },
  ])
    assert.deepEqual(model.rows(reply), found)
})

test('a class list of 5,000 pupils is projected while nobody notices', () => {
  const students = Array.from({ length: 5000 }, (_, id) => ({
    id,
    name: `学生${id}`,
    birth_date: `2016-03-${id % 2 ? '02' : '03'}`,
    class_id: 7,
  }))
  const owed = students.map(({ id }) => ({
    class_id: 7,
    student_id: id,
    status: 'overdue',
    subject: '语文',
    title: '语文作业未交',
    due_date: '2026-03-02',
  }))
  const praised = students.map(({ id }) => ({ praise_date: '2026-03-02', student_id: id, content: '好' }))
  const project = () => {
    const started = performance.now()
    assert.equal(model.birthdays(students, monday).length, 2500)
    assert.equal(model.missingHomework(owed, students, 7, monday)[0]?.count, 5000)
    assert.equal(model.praise(praised, students, monday).length, 5000)
    return performance.now() - started
  }
  const fastest = Math.min(...Array.from({ length: 8 }, project))
  // A pass over the class for every row would take a hundred times as long.
  assert.ok(fastest < 100, `${fastest} ms`)
})
