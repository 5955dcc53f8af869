import type { Frame } from 'playwright-core'
import type { Room } from './room'

/** Opens one of the class's tools in the main window, by the name on its tab, which its page is called too. */
export async function openClassTool(room: Room, label: string): Promise<Frame> {
  const shell = await room.page('dashboard-shell')
  await shell.locator('#v3-primary').getByRole('button', { name: '班级工具' }).click()
  await shell.getByRole('tab', { name: label, exact: true }).click()
  const frame = await (await shell.waitForSelector('iframe:not([inert])')).contentFrame()
  await frame?.waitForFunction((title) => document.title === title, label)
  if (!frame) throw new Error(`${label} was closed`)
  return frame
}
