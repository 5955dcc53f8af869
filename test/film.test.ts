import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { readQr } from '../app/media/kit/read-qr'
import { openClassroom } from './classroom'
import { filmOf, sheetWithCode } from './film'
import { createTestFolder } from './test-folder'

test('the classroom’s camera sees a prepared film', async (context) => {
  const camera = join(createTestFolder(context), 'sheet.y4m')
  writeFileSync(camera, filmOf(sheetWithCode('作业-0042')))
  const room = await openClassroom({ camera })
  const page = await room.page('login')
  await page.evaluate(async () => {
    const stream = await navigator.mediaDevices.getUserMedia({ video: { width: 1280, height: 720 } })
    const video = Object.assign(document.createElement('video'), { srcObject: stream, muted: true })
    document.body.append(video)
    await video.play()
  })
  const look = () =>
    page.evaluate(() => {
      const video = document.querySelector('video') as HTMLVideoElement
      const [width, height] = [640, 360]
      const canvas = Object.assign(document.createElement('canvas'), { width, height })
      const drawing = canvas.getContext('2d')
      drawing?.drawImage(video, 0, 0, width, height)
      const data = drawing?.getImageData(0, 0, width, height).data ?? []
      // As one text, the picture comes over from the page in a moment.
      return { width, height, text: Array.from(data, (value) => String.fromCharCode(value)).join('') }
    })
  let seen: string | undefined
  // The film begins with a dark picture.
  while (!seen) {
    const { text, ...size } = await look()
    seen = readQr({ ...size, data: new Uint8ClampedArray(Buffer.from(text, 'latin1')), colorSpace: 'srgb' })
  }
  assert.equal(seen, '作业-0042')
})
