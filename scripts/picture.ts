import { prepareRoom } from '../test/room'
import { openScreenBrowser } from '../test/screen-browser'
import { buildClient } from './build'

/** Makes the README's picture: a classroom that a teacher just wrote to. */
export async function run() {
  await buildClient()
  const browser = await openScreenBrowser()
  const room = await prepareRoom(browser, { loggedIn: true })
  await room.show()
  await room.school.connected()

  const show = async (displayMode: 'banner' | 'popup', content: string) => {
    await room.school.broadcast({ displayMode, content, needsConfirmation: true })
    await (await room.page(displayMode)).getByText(content).first().waitFor()
  }
  await show('popup', '周五去植物园，请带好水壶和帽子，早上八点在操场集合。')
  await show('banner', '下午第三节课后大扫除，请值日生带好抹布。')
  await room.screen.screenshot({ path: 'docs/screen.png' })

  await room.close()
  await browser.close()
}
