import assert from 'node:assert/strict'
import { test } from 'node:test'
import { calledAmong, readPupils } from '../../class-data/shared/pupils'
import { chinaMoment } from '../../desktop/shared/china-time'
import { cardLessons, dueReminder, dutyOfDay, viewByItself } from './course-card'

const at = (clock: string) => chinaMoment('2026-03-04', clock) // a Wednesday

test('the card shows every lesson of the day, and turns with the bells', () => {
  const period = (name: string, start: string, end: string, order: number, type = 'class') => {
    return { period_name: name, start_time: `${start}:00`, end_time: end, period_type: type, sort_order: order }
  }
  const periods = [
    period('第二节', '09:20', '10:00', 2),
    period('第一节', '08:30', '09:10', 1),
    period('午休', '12:00', '13:50', 3, 'break'),
  ]
  const courses = ['体育', '美术'].map((subject_name) => ({ day_of_week: '3', period_name: '第1节', subject_name }))
  const timetable = { courses: [...courses, { day_of_week: 4, period_name: '第二节', subject_name: '音乐' }], periods }
  const lessons = cardLessons(timetable, at('07:00'))
  assert.deepEqual(lessons, [
    { subject: '体育 / 美术', start: '08:30', end: '09:10' },
    { subject: '自习', start: '09:20', end: '10:00' },
  ])
  const views = ['08:00', '08:30', '09:09', '09:10', '10:00'].map((clock) => viewByItself(lessons, at(clock), true))
  assert.deepEqual(views, ['schedule', 'collapsed', 'collapsed', 'schedule', undefined])
  assert.equal(viewByItself(lessons, at('09:15'), false), undefined)
  const saturday = chinaMoment('2026-03-07', '08:40')
  assert.deepEqual(cardLessons(timetable, saturday), [])
})

test('the class is reminded of its duty in the last minute before a reading', () => {
  const config = { display_before_morning_reading: 1, morning_reading_time: '00:00:00', display_before_noon_reading: false }
  const rows: [config: unknown, clock: string, due: object | undefined][] = [
    [undefined, '06:29', { reading: 'morning', time: '06:30', seconds: 30 }],
    [undefined, '06:30', undefined],
    [undefined, '12:29', { reading: 'noon', time: '12:30', seconds: 30 }],
    [{ ...config, display_duration: '12' }, '23:59', { reading: 'morning', time: '00:00', seconds: 12 }],
    [{ ...config, noon_reading_time: '12:30' }, '12:29', undefined],
    [
      { display_before_noon_reading: true, noon_reading_time: '12:30', morning_reading_time: 'soon' },
      '12:29',
      { reading: 'noon', time: '12:30', seconds: 30 },
    ],
  ]
  for (const [given, clock, due] of rows) assert.deepEqual(dueReminder(given, at(clock)), due, clock)
})

test('the card names who is on duty today, and which one of two of one name', () => {
  const called = calledAmong(readPupils([1, 2].map((id) => ({ id, name: '王芳', seat_number: id }))))
  const rows = [1, 3].map((day_of_week) => ({ day_of_week, student_id: '2', student_name: '王芳' }))
  assert.deepEqual(dutyOfDay({ data: rows }, called, chinaMoment('2026-09-02', '08:00')), [{ student: '王芳 2号', area: '值日' }])
})
