import { openClassTool } from '../test/main-window'
import { prepareRoom, type Room } from '../test/room'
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
  await moveMainWindow(room)
  await room.school.broadcasts.send({ displayMode: 'banner', content: '下午第三节课后大扫除，请值日生带好抹布。', needsConfirmation: true })
  await room.school.broadcasts.send({ displayMode: 'popup', content: '请两位同学课间去图书馆，把新书领回教室。' })
  await (await room.page('banner')).getByText('大扫除').first().waitFor()
  await (await room.page('popup')).getByText('新书').first().waitFor()
  await room.screen.screenshot({ path: 'docs/screen.png' })

  await room.close()
  await browser.close()
}

/** To where no message covers it. */
async function moveMainWindow({ screen }: Room) {
  const { x, y } = (await screen.locator('iframe[data-page="dashboard-shell"]').boundingBox()) ?? { x: 0, y: 0 }
  const grip = { x: 800, y: 24 }
  await screen.mouse.move(x + grip.x, y + grip.y)
  await screen.mouse.down()
  await screen.mouse.move(100 + grip.x, 192 + grip.y, { steps: 5 })
  await screen.mouse.up()
}
