import { setTimeout as wait } from 'node:timers/promises'
import type { Browser } from 'playwright-core'
import { longestBlock } from '../../browser-shell/control'
import { prepareRoom } from '../../test/room'
import type { Row } from '../bench'
import { median } from './median'

const SECONDS = 7

/** How long windows and clicks have to wait, at worst, while the school speaks without a pause. */
export async function frames(browser: Browser): Promise<Row> {
  const room = await prepareRoom(browser, { loggedIn: true })
  const { school, client } = room
  await room.show()
  await school.connected()
  // Until the windows are there.
  await wait(3000)

  const worst = async (say: (number: number) => unknown) => {
    const blocks: number[] = []
    await longestBlock(client.process)
    while (blocks.length < SECONDS) {
      const begun = performance.now()
      for (let number = 0; number < 1000; number++) {
        if (number % 10 === 0) await wait(begun + number - performance.now())
        say(number)
      }
      blocks.push(await longestBlock(client.process))
    }
    return median(blocks)
  }
  const floor = await worst(() => {})
  const heard = await worst((number) =>
    number % 50 ? school.push({ type: 'camera.signal', number }) : school.broadcasts.send({ content: '下午大扫除' }),
  )
  await room.close()
  return { name: 'Longest pause in a second with 1000 frames', client: heard, floor, unit: 'ms', against: 'a quiet second' }
}
