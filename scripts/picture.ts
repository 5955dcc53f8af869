import { openClassTool } from '../test/main-window'
import { prepareRoom } from '../test/room'
import { openScreenBrowser } from '../test/screen-browser'
import { buildClient } from './build'

/** Makes the README's picture: a classroom that a teacher just wrote to. */
export async function run() {
  await buildClient()
  const browser = await openScreenBrowser()
  const room = await prepareRoom(browser, { loggedIn: true, args: ['--show-main-window'] })
  await room.show()
  await room.school.connected()
  await (await openClassTool(room, '课程表')).getByRole('cell').first().waitFor()
  await room.school.broadcast({ displayMode: 'banner', content: '下午第三节课后大扫除，请值日生带好抹布。', needsConfirmation: true })
  await (await room.page('banner')).getByText('大扫除').first().waitFor()
  await room.screen.screenshot({ path: 'docs/screen.png' })

  await room.close()
  await browser.close()
}
