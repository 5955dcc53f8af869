import type { Frame } from 'playwright-core'
import { chinaClock, chinaDate, chinaMoment } from '../app/desktop/shared/china-time'
import { READY, type Room } from './room'

const MINUTE = 60_000

/** The page that the main window opens with. */
export async function openHomePage(room: Room): Promise<Frame> {
  return shownPage(await chooseArea(room, '教室首页'), '班级概况')
}

/** Opens one of the class's tools in the main window, by the name on its tab, which its page is mostly called too. */
export async function openClassTool(room: Room, label: string, area = '班级工具', title = label): Promise<Frame> {
  const shell = await chooseArea(room, area)
  await shell.getByRole('tab', { name: label, exact: true }).click()
  return shownPage(shell, title)
}

/**
 * Waits for the window that names the pupils whom the school has not registered, and closes it. `words` are parts of its text,
 * in their order.
 */
export async function readUnregistered(room: Room, words: string): Promise<void> {
  const notice = await room.page('unregistered')
  await notice
    .locator(READY)
    .getByText(new RegExp(words.replaceAll(' ', '[^]*')))
    .first()
    .waitFor()
  await notice.getByRole('button', { name: '知道了' }).click()
  await room.gone('unregistered')
}

/** Opens an area that is a single tool, whose page has the area's name. */
export const openArea = async (room: Room, name: string): Promise<Frame> => shownPage(await chooseArea(room, name), name)

/** Opens a tab of the settings centre. */
export async function openSettings(room: Room, category: string, tab: string): Promise<Frame> {
  const shell = await chooseArea(room, '设置中心')
  const settings = await shownPage(shell, '设置中心')
  await settings.getByRole('tab', { name: category }).click()
  await shell.getByRole('tab', { name: tab, exact: true }).click()
  return settings
}

/** Opens a tab of 定时播放. */
export async function openPlayback(room: Room, tab: string): Promise<Frame> {
  const shell = await chooseArea(room, '定时播放')
  await shell.getByRole('tab', { name: tab, exact: true }).click()
  return shownPage(shell, '设置中心')
}

export const AFTERNOON = { tab: '考勤计划', label: '下午考勤', save: '保存考勤设置', saved: '考勤设置已保存。' }
export const EVENING_CLEANING = { tab: '卫生计划', label: '晚间打扫', save: '保存卫生设置', saved: '卫生提醒设置已保存。' }

/**
 * Sets a plan to a minute that comes soon, on every day of the week. `comes` lets time pass until then. The minute must not be
 * over before the plan is saved.
 */
export async function planConfirmation(
  room: Room,
  { tab, label, save, saved }: { tab: string; label: string; save: string; saved: string },
) {
  const settings = await openSettings(room, '考勤与卫生', tab)
  const now = () => settings.evaluate(() => Date.now())
  const time = chinaClock((await now()) + 1.5 * MINUTE)
  const [hour = '', minute = ''] = time.split(':')
  const own = settings.getByRole('region', { name: label })
  await own.getByRole('switch').check()
  await own.getByRole('combobox', { name: '小时' }).selectOption(hour)
  await own.getByRole('combobox', { name: '分钟' }).selectOption(minute)
  for (const name of ['周六', '周日']) await own.getByRole('button', { name }).click()
  await settings.getByRole('button', { name: save }).click()
  await settings.getByText(saved).waitFor()
  return { settings, comes: async () => room.letPass(chinaMoment(chinaDate(await now()), time) - (await now()) + 1000) }
}

async function chooseArea(room: Room, name: string): Promise<Frame> {
  const shell = await room.page('dashboard-shell')
  await shell.locator('#v3-primary').getByRole('button', { name }).click()
  return shell
}

/** The tool that the main window shows, once it is the one with this title. */
export async function shownPage(shell: Frame, title: string): Promise<Frame> {
  const frame = await (await shell.waitForSelector('iframe:not([inert])')).contentFrame()
  await frame?.waitForFunction((wanted) => document.title === wanted, title)
  if (!frame) throw new Error(`${title} was closed`)
  return frame
}
