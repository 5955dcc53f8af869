import assert from 'node:assert/strict'
import { test } from 'node:test'
import { RECORDED_TABLES } from '../../../test/recorded-tables'
import { compare, extentOn, mayBeStand } from './stand-picture'

/** A recorded picture in another light, by a camera with some noise. */
const seen = (greys: string, light = 1) =>
  [...greys.matchAll(/[\da-f]{2}/g)].map(([grey], at) => Number.parseInt(grey, 16) * light + (((at * 7919) % 13) - 6) / 3)

test('real tables are taken for the empty stand while they are bare, and never with a sheet on them', () => {
  for (const { name, bare, sheets } of RECORDED_TABLES) {
    const stand = seen(bare)
    assert.ok(mayBeStand(stand, undefined), name)
    for (const light of [0.5, 0.8, 1.1]) assert.equal(compare(stand, seen(bare, light)), 'same', `${name} in ${light} of the light`)
    for (const [at, sheet] of sheets.entries())
      for (const light of [0.5, 0.86, 1]) {
        const covered = seen(sheet, light)
        const told = `sheet ${at + 1} on ${name} in ${light} of the light`
        assert.equal(compare(stand, covered), 'other', told)
        assert.ok(!mayBeStand(covered, stand), told)
        if (light === 0.5) continue
        // With less light, what nobody has seen bare may be a faint stand, and a small sheet a hand.
        assert.ok(!mayBeStand(covered, undefined), told)
        assert.notEqual(extentOn(stand, covered), 'small', told)
      }
  }
})
