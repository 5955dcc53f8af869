import { after, afterEach, beforeEach } from 'node:test'
import type { Browser } from 'playwright-core'
import { prepareRoom, type Room, type RoomOptions } from './room'
import { type Devices, openScreenBrowser } from './screen-browser'

// The rooms of each running test, outermost first; the file's own come first of all.
const rooms: Room[][] = [[]]
const browsers = new Map<string, Promise<Browser>>()

/**
 * A school, its client in a process of its own, and the classroom's screen.
 * Closes by itself after the test that opened it, or after the file's last test when opened in `before`.
 * The tests of one file run one after another.
 */
export async function openClassroom({ camera, microphone, keepIds, seesScreen, environment, ...options }: RoomOptions & Devices = {}) {
  const devices = { camera, microphone, keepIds, seesScreen }
  const key = JSON.stringify(devices)
  const browser = browsers.get(key) ?? openScreenBrowser(devices)
  browsers.set(key, browser)
  // This makes the client log everything, for when a test fails.
  const room = await prepareRoom(await browser, { ...options, environment: { DESKTOP_BROADCAST_DEBUG: 'true', ...environment } })
  // The room is noted before it shows anything, so that it is recorded and closed even if it never does.
  rooms.at(-1)?.push(room)
  await room.show()
  return room
}

beforeEach(() => void rooms.push([]))

afterEach(async (context) => {
  const { name, error } = context as unknown as { name: string; error: unknown }
  if (error) await Promise.all(rooms.flat().map((room, index) => room.record(`${name}${index ? ` ${index + 1}` : ''}`)))
  await closeAll(rooms.pop())
})

after(async () => {
  await closeAll(rooms.pop())
  for (const browser of browsers.values()) await (await browser).close()
})

const closeAll = (opened: Room[] = []) => Promise.all(opened.map((room) => room.close()))
