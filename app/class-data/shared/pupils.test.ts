import assert from 'node:assert/strict'
import { test } from 'node:test'
import { calledAmong, readPupils } from './pupils'

test('only pupils who share a name have their seat numbers beside it', () => {
  const pupils = readPupils([
    { id: 1, name: '王芳', seat_number: 1 },
    { id: 2, name: '王芳（大）', seat_number: 2 },
    { id: 3, name: '王芳', seat_number: '14' },
    { id: 4, name: '张　三', seat_number: 4 },
    { id: 5, name: '张三' },
    { id: 6, name: '阿依·买买提', seat_number: 6 },
    { id: 7, name: '阿依•买买提', seat_number: 7 },
  ])
  const called = calledAmong(pupils)
  assert.deepEqual(pupils.map(called), ['王芳 1号', '王芳（大）', '王芳 14号', '张　三 4号', '张三', '阿依·买买提 6号', '阿依•买买提 7号'])
  // Whoever is of another class, or only named by a record, keeps the name that came.
  assert.deepEqual([called({ id: '9', name: '王芳' }), called({ id: '1', name: '李娜' })], ['王芳', '李娜'])
})
