import { prepareRoom } from '../test/room'
import { openScreenBrowser } from '../test/screen-browser'
import { buildClient } from './build'

/** Makes the README's picture of the screen. */
export async function run() {
  await buildClient()
  const browser = await openScreenBrowser()
  const room = await prepareRoom(browser, { loggedIn: true })
  await room.show()
  await room.page('dashboard')
  await room.school.connected()
  await room.screen.screenshot({ path: 'docs/screen.png' })
  await room.close()
  await browser.close()
}
