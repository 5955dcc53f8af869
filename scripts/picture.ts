import { openHomePage } from '../test/main-window'
import { prepareRoom } from '../test/room'
import { openScreenBrowser } from '../test/screen-browser'
import { buildClient } from './build'
import { takePagePictures } from './page-pictures'

/** Makes the README's picture, a classroom with the class's day on its screen, and the sheet of all pages. */
export async function run() {
  await buildClient()
  const browser = await openScreenBrowser()
  const room = await prepareRoom(browser, { loggedIn: true, args: ['--show-main-window'] })
  await room.show()
  await room.school.connected()
  const home = await openHomePage(room)
  for (const text of ['第六节', '交春游回执', '今日请假学生']) await home.getByText(text).first().waitFor()
  await room.screen.screenshot({ path: 'docs/screen.png' })

  await room.close()
  await takePagePictures(browser)
  await browser.close()
}
