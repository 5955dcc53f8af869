import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chooseCards, placeCards, shareHeight } from './compact-cards'

test('cards without room take turns around the pinned ones', () => {
  const cards = ['ranking', 'duty', 'praise', 'checkins', 'reading', 'groups']
  const chosen = (capacity: number, first: number) => {
    const { chosen, next } = chooseCards(cards, ['ranking', 'duty'], capacity, first)
    return `${chosen}, then ${next}`
  }
  assert.equal(chosen(6, 3), `${cards}, then 3`)
  assert.equal(chosen(4, 0), 'ranking,duty,praise,checkins, then 2')
  assert.equal(chosen(4, 2), 'ranking,duty,reading,groups, then 0')
  assert.equal(chosen(5, 3), 'ranking,duty,groups, then 0')
  assert.equal(chosen(1, 1), 'duty, then 2')
})

test('the tallest cards come first, at the right, and a short row is widened until it is full', () => {
  const places = (wants: number[]) => placeCards(wants, 3).map(({ row, column, span }) => `${row}/${column}+${span}`)
  assert.deepEqual(places([100, 300, 200, 120, 90]), ['2/2+2', '1/3+1', '1/2+1', '1/1+1', '2/1+1'])
  assert.deepEqual(places([100]), ['1/1+3'])
})

test('rows get no more than they want, and never more than there is', () => {
  assert.deepEqual(shareHeight([300, 80], 300, 110), [220, 80])
  assert.deepEqual(shareHeight([300, 300], 180, 110), [90, 90])
  assert.deepEqual(shareHeight([100, 50], 400, 110), [100, 50])
})
