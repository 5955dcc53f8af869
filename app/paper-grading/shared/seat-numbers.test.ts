import assert from 'node:assert/strict'
import { test } from 'node:test'
import { seatNumberFault } from './seat-numbers'

test('whoever keeps a class from handing in by seat is named', () => {
  const fault = (...seats: string[]) =>
    seatNumberFault(seats.map((seatNumber, index) => ({ id: `${index}`, name: `${index + 1}`, schoolName: '', seatNumber, classId: '' })))
  assert.equal(fault('1', '2', '10'), '')
  assert.equal(fault('1', '', '2', '1', ''), '未设座号：2、5；座号重复：1号 1、4')
  assert.equal(fault(...Array(46).fill('')), '未设座号：1、2、3、4、5 等 46 人')
  assert.equal(fault('1', '1', '2', '2', '3', '3', '4', '4'), '座号重复：1号 1、2，2号 3、4，3号 5、6 等 4 个座号')
})
