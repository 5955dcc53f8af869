import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import type { Browser } from 'playwright-core'
import { WebSocketServer } from 'ws'
import { prepareRoom } from '../../test/room'
import type { Row } from '../bench'
import { median } from './median'

const REQUESTS = 500

/** What each page pays for asking the main process anything. */
export async function request(browser: Browser): Promise<Row> {
  const room = await prepareRoom(browser)
  await room.show()
  const page = await room.page('login')
  const client = await page.evaluate(async (count) => {
    const times: number[] = []
    while (times.length < count) {
      const before = performance.now()
      await desktop.ask('get-app-branding')
      times.push(performance.now() - before)
    }
    return times
  }, REQUESTS)

  const echo = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  echo.on('connection', (socket) => socket.on('message', (data, isBinary) => socket.send(data, { binary: isBinary })))
  await once(echo, 'listening')
  const blank = await room.screen.context().newPage()
  const floor = await blank.evaluate(
    async ([port, count]) => {
      const socket = new WebSocket(`ws://127.0.0.1:${port}`)
      await new Promise((resolve) => socket.addEventListener('open', resolve))
      const times: number[] = []
      while (times.length < count) {
        const before = performance.now()
        const answer = new Promise((resolve) => socket.addEventListener('message', resolve, { once: true }))
        socket.send('get-app-branding')
        await answer
        times.push(performance.now() - before)
      }
      return times
    },
    [(echo.address() as AddressInfo).port, REQUESTS] as const,
  )
  await room.close()
  echo.close()
  return { name: "A page's request and its answer", client: median(client), floor: median(floor), unit: 'ms', against: 'a WebSocket echo' }
}
