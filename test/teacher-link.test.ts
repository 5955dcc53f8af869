import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { openClassroom } from './classroom'
import type { Room } from './room'

let room: Room
let desk: Page

before(async () => {
  room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  desk = await room.screen.context().newPage()
  await desk.goto(room.school.deskUrl)
  await desk.getByText('三年级二班教室在线').waitFor()
})

const open = async (group: string, title: string) => {
  await desk.getByRole('button', { name: group, exact: true }).click()
  await desk.getByRole('button', { name: title, exact: true }).click()
}

/** Under the PC's own documents. */
const received = () => {
  const folder = join(dirname(room.userData), 'Documents/Tavrel/教学文件/数学')
  const [day = ''] = existsSync(folder) ? readdirSync(folder) : []
  return join(folder, day)
}

test('a teacher sends several files, and they lie whole in the folder of their subject', async () => {
  await open('消息', '传文件')
  const large = Buffer.alloc(3_000_000, '课堂练习')
  await desk.getByLabel('文件', { exact: true }).setInputFiles([
    { name: '练习.docx', mimeType: 'application/octet-stream', buffer: large },
    { name: '口算.txt', mimeType: 'text/plain', buffer: Buffer.from('3 × 7 =') },
  ])
  await desk.getByLabel('学科').fill('数学')
  await desk.getByRole('button', { name: '发送到三年级二班' }).click()
  await desk.getByText('已接收 2 个文件').waitFor()
  assert.deepEqual(readdirSync(received()).sort(), ['口算.txt', '练习.docx'].sort())
  assert.ok(readFileSync(join(received(), '练习.docx')).equals(large))
})
