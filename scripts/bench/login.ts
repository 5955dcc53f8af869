import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import type { Browser } from 'playwright-core'
import { WebSocket } from 'ws'
import type { School } from '../../school/school'
import { prepareRoom } from '../../test/room'
import type { Row } from '../bench'
import { median } from './median'

const LOGINS = 7

/** What a class waits for after it has typed its pass phrase. */
export async function login(browser: Browser): Promise<Row> {
  const client: number[] = []
  const floor: number[] = []
  while (client.length < LOGINS) {
    const room = await prepareRoom(browser)
    await room.show()
    floor.push(await bareLogin(room.school))
    await room.school.waitFor(() => !room.school.online().length)

    const page = await room.page('login')
    for (const key of room.school.passPhrase) await page.getByRole('button', { name: key, exact: true }).click()
    // A pause as people make it before they type.
    await wait(1000)
    const pressedAt = await page.getByRole('button', { name: '登录', exact: true }).evaluate((button: HTMLElement) => {
      const now = Date.now()
      button.click()
      return now
    })
    const { since } = await room.school.connected()
    client.push(since - pressedAt)
    await room.close()
  }
  return {
    name: 'From 登录 to the connected class',
    client: median(client),
    floor: median(floor),
    unit: 'ms',
    against: 'its requests alone',
  }
}

/** The same questions to the school, and nothing else. */
async function bareLogin({ origin, gatewayUrl, passPhrase, deviceToken }: School): Promise<number> {
  const before = performance.now()
  const post = async (path: string, body: object) => {
    const headers = { 'Content-Type': 'application/json', Authorization: `Bearer ${passPhrase}` }
    const reply = await fetch(`${origin}/api/v2/${path}`, { method: 'POST', headers, body: JSON.stringify(body) })
    return ((await reply.json()) as { data: { classId: number; schoolId: number } }).data
  }
  const deviceUid = 'bare'
  const { classId, schoolId } = await post('classes/verify', { token: passPhrase })
  const socket = new WebSocket(gatewayUrl)
  await once(socket, 'open')
  await post('devices/register', { classId, schoolId, deviceUid })
  socket.send(JSON.stringify({ type: 'identity', role: 'device', classId, deviceUid, token: deviceToken(deviceUid) }))
  await once(socket, 'message')
  const took = performance.now() - before
  socket.close()
  return took
}
