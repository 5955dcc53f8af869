import assert from 'node:assert/strict'
import type { Frame } from 'playwright-core'
import { openClassroom } from './classroom'
import type { Room, RoomOptions } from './room'

/** A classroom whose camera takes the roll. */
export async function openRoom(args: string[] = [], more: Pick<RoomOptions, 'school' | 'windows'> & { keepIds?: boolean } = {}) {
  const room = await openClassroom({ loggedIn: true, args, ...more })
  await room.screen.context().addInitScript(hurry)
  return room
}

/** Runs in every page: this camera need not get used to the light, and nobody watches how one seat lights up after the other. */
function hurry() {
  if (!location.pathname.endsWith('/smart-attendance.html')) return
  const start = window.setTimeout
  const startSoon = (run: () => void, ms = 0, ...given: unknown[]) => start(run, ms < 7000 ? ms / 10 : ms, ...given)
  window.setTimeout = startSoon as typeof start
}

export const seatOf = (page: Frame, name: string) => page.locator('.pupil', { hasText: name })
export const press = (page: Frame, name: string) => page.getByRole('button', { name, exact: true }).click()

/**
 * Waits until the camera shows the class. The line that says so may have given way to the next one before a busy test reads it, as when
 * the seats arrive. On a quick PC the picture is there while the new window still takes no press.
 */
export const cameraShows = (page: Frame) =>
  page.waitForFunction(() => {
    const video = document.querySelector<HTMLVideoElement>('#camera')
    const message = document.querySelector<HTMLElement>('#view [role=status]')
    return video?.srcObject && message?.hidden && performance.now() > 2000
  })

export async function openRollCall(room: Room): Promise<Frame> {
  const shell = await room.page('dashboard-shell')
  // The main window has to come up first, so that it lies below.
  await room.screen.locator('iframe[data-page="dashboard-shell"]').waitFor()
  await shell.evaluate(() => desktop.ask('open-smart-attendance-manual'))
  const page = await room.page('smart-attendance')
  await cameraShows(page)
  return page
}

/** Four known seats tell the camera where everybody sits. */
export async function calibrate(page: Frame) {
  const settings = page.getByText('摄像头与座位标定')
  await settings.click()
  await press(page, '标定座位区域')
  const picture = page.locator('#calibration svg')
  for (const [seat, x, y] of [
    ['1-1', 60, 60],
    ['1-8', 500, 60],
    ['6-1', 60, 250],
    ['6-6', 400, 250],
  ] as const) {
    assert.equal(await page.getByRole('button', { name: '保存标定' }).isDisabled(), true)
    await page.getByLabel('选择已知座位').selectOption(seat)
    await picture.click({ position: { x, y } })
  }
  await press(page, '保存标定')
  await page.getByText('座位锚点已保存（4 个）').waitFor()
  await settings.click()
}
