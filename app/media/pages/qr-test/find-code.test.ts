import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Byte, Encoder } from '@nuintun/qrcode'
import { findCode, pixelsOf } from './find-code'

/** A picture with a code in its lower left corner. */
function draw(text: string, { light = 255, dark = 0 } = {}) {
  const [width, height, scale] = [600, 400, 4]
  const code = new Encoder().encode(new Byte(text))
  const grey = (x: number, y: number) => {
    const column = Math.floor((x - 20) / scale)
    const line = Math.floor((y - 260) / scale)
    return Math.min(column, line) >= 0 && Math.max(column, line) < code.size && code.get(column, line) ? dark : light
  }
  const cut = (left: number, top: number, width: number, height: number) => {
    const data = new Uint8ClampedArray(width * height * 4).fill(255)
    for (let at = 0; at < width * height; at++) data.fill(grey(left + (at % width), top + Math.floor(at / width)), at * 4, at * 4 + 3)
    return { data, width, height, colorSpace: 'srgb' } satisfies ImageData
  }
  return { width, height, cut }
}

test('a code is found in the part that shows it, and every attempt is told', async () => {
  const { found, log } = await findCode(draw('作业1'.replace('作业', 'HW-')), 'center')
  assert.deepEqual(found, { text: 'HW-1', format: 'qr_code', reader: '二维码 · 原始 / full' })
  assert.deepEqual(
    log.map((line) => line.replace(/^.* \/ /, '')),
    ['center-70：未识别', 'center-70：未识别', 'center-60：未识别', 'center-60：未识别', 'full：命中 qr_code'],
  )
})

test('the system’s own reader comes first, and its failure stops nothing', async () => {
  const broken = { detect: () => Promise.reject(new Error('service gone')) }
  const { found, log } = await findCode(draw('HW-1'), 'balanced', broken)
  assert.deepEqual([found?.text, log[0]], ['HW-1', '系统条码 / full：service gone'])
  const system = { detect: async () => [{ rawValue: '690', format: 'code_128' }] }
  assert.equal((await findCode(draw('HW-1'), 'left', system)).found?.reader, '系统条码 / left-75')
})

test('a part of a tiny picture still has a pixel', () => {
  assert.deepEqual(pixelsOf([0.15, 0.15, 0.7, 0.7], { width: 1, height: 101 }), { x: 0, y: 15, width: 1, height: 70 })
})
