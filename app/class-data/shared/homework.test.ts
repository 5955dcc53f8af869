import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaMoment } from '../../desktop/shared/china-time'
import { rows } from '../../desktop/shared/read'
import { homework, missingHomework } from './homework'
import { birthdays, praise } from './students'

// Monday is 2 March 2026.
const on = (day: string, time = '10:00') => chinaMoment(`2026-03-${day}`, time)
const monday = on('02')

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
  assert.deepEqual(homework(rows, monday), [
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
  assert.deepEqual(missingHomework(rows, students, '7', monday), [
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
  assert.deepEqual(birthdays(students, on('02', '00:01')), [{ name: '王一诺' }, { name: '李沐辰' }])

  const rows = [
    { praise_date: '2026-03-02', student_id: '2', content: '主动擦黑板' },
    { created_at: '2026-03-02 08:00:00', student_name: '转学生', praise_category: '守纪' },
    { praise_date: '2026-03-02', student_id: 99, content: 'nobody' },
    { praise_date: '2026-03-01', student_id: 1, content: 'yesterday' },
  ]
  assert.deepEqual(praise(rows, students, monday), [
    { name: '李沐辰', content: '主动擦黑板' },
    { name: '转学生', content: '守纪' },
  ])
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
    assert.deepEqual(rows(reply), found)
})

test('a class list of 5,000 pupils is projected while nobody notices', () => {
  const projectionOf = (size: number) => {
    const students = Array.from({ length: size }, (_, id) => ({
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
    return (times: number) => {
      const started = performance.now()
      for (let time = 0; time < times; time++) {
        assert.equal(birthdays(students, monday).length, size / 2)
        assert.equal(missingHomework(owed, students, 7, monday)[0]?.count, size)
        assert.equal(praise(praised, students, monday).length, size)
      }
      return performance.now() - started
    }
  }
  // Beside as many pupils in a hundred classes, since a machine may be slow or busy. These take half as long, but less than a tenth
  // where each row needs a pass over its class.
  const [large, small] = [projectionOf(5000), projectionOf(50)]
  const passes = Array.from({ length: 8 }, () => ({ whole: large(1), inClasses: small(100) }))
  const whole = Math.min(...passes.map((pass) => pass.whole))
  const inClasses = Math.min(...passes.map((pass) => pass.inClasses))
  assert.ok(whole < 8 * inClasses, `${whole} ms, and ${inClasses} ms in classes`)
})
