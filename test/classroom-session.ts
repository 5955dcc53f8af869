import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after } from 'node:test'
import type { Frame } from 'playwright-core'
import { listWindows } from '../browser-shell/control'
import { openClassroom } from './classroom'
import { openClassTool } from './main-window'
import type { Room } from './room'
import { classReads } from './sound'

// What the tests of 早读, 午读 and 自习 have in common.

const folder = mkdtempSync(join(tmpdir(), 'sounds-'))
after(() => rmSync(folder, { recursive: true }))

/** A microphone that hears this. */
export function soundFile(name: string, sound: Buffer): string {
  const path = join(folder, name)
  writeFileSync(path, sound)
  return path
}

/** A classroom in which a class reads. */
export const openRoom = ({ microphone = soundFile('class.wav', classReads()), ...options }: Parameters<typeof openClassroom>[0] = {}) =>
  openClassroom({ loggedIn: true, microphone, keepIds: true, args: ['--show-main-window'], ...options })

export const press = (page: Frame, name: string) => page.getByRole('button', { name, exact: true }).click()

export async function openSession(room: Room, name: string): Promise<Frame> {
  await press(await openClassTool(room, name, '课堂应用'), `开始${name}`)
  return room.page('classroom-mode')
}

export const windowOf = async (room: Room, page: string) => (await listWindows(room.client.process)).find((window) => window.page === page)
