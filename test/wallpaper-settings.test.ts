import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { Frame } from 'playwright-core'
import { openClassroom } from './classroom'
import { openSettings } from './main-window'
import type { Room } from './room'

type Place = { x: number; y: number }

const stored = (room: Room) => JSON.parse(readFileSync(join(room.userData, 'settings.json'), 'utf8')).welcomeQuoteSettings.dynamicDesktop
/** This PC has no Windows, whose desktop could show it. */
const SAVED = '设置已保存，但桌面挂载未成功，原桌面继续显示。可重新保存重试。'

test('a layout that was dragged with mouse and finger is saved as it stands, and is there after a restart', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  const settings = await openSettings(room, '动态壁纸', '自定义布局')
  await settings.getByRole('radio', { name: '自定义', exact: true }).click()
  await settings.getByRole('button', { name: '取消全选' }).click()
  for (const name of ['今日作业', '今日值日']) await settings.getByRole('checkbox', { name }).check()
  await settings.getByRole('button', { name: '恢复推荐布局' }).click()

  const canvas = await boxOf(settings, '#wallpaperLayoutCanvas')
  const at = ({ x, y }: Place) => ({ x: canvas.x + x * canvas.width, y: canvas.y + y * canvas.height })
  await dragByMouse(room, at({ x: 0.2, y: 0.1 }), at({ x: 0.3, y: 0.4 }))
  const { x, y, w, h } = await placeOf(settings, 'homework')
  assert.deepEqual([x, y, w, h].map(toPercent), [11, 31, 50, 30])
  // By its lower right corner, and then as a whole.
  await dragByFinger(room, at({ x: x + w, y: y + h }), at({ x: x + w - 0.2, y: y + h + 0.1 }))
  await dragByFinger(room, at({ x: 0.2, y: 0.5 }), at({ x: 0.1, y: 0.5 }))
  await settings.getByRole('button', { name: '保存并应用布局' }).click()
  await settings.getByText(SAVED).waitFor()

  const { layoutMode, customLayout, modules } = stored(room)
  assert.equal(layoutMode, 'custom')
  assert.deepEqual(Object.keys(customLayout.items), ['homework', 'duty'])
  assert.deepEqual([modules.homework, modules.duty, modules.clock], [true, true, false])
  const saved = customLayout.items.homework
  assert.deepEqual([saved.x, saved.y, saved.w, saved.h].map(toPercent), [1, 31, 30, 40])

  await room.restart()
  const later = await openSettings(room, '动态壁纸', '自定义布局')
  assert.deepEqual(await placeOf(later, 'homework'), saved)
})

const toPercent = (fraction: number) => Math.round(fraction * 100)

async function boxOf(page: Frame, selector: string) {
  const place = page.locator(selector)
  await place.scrollIntoViewIfNeeded()
  const box = await place.boundingBox()
  assert.ok(box)
  return box
}

/** As it is drawn, in fractions of the canvas. */
const placeOf = (page: Frame, module: string) =>
  page.locator(`#layout-${module}`).evaluate(({ style }) => {
    const [x = 0, y = 0, w = 0, h = 0] = [style.left, style.top, style.width, style.height].map(
      (length) => Math.round(Number.parseFloat(length) * 1000) / 100_000,
    )
    return { x, y, w, h }
  })

async function dragByMouse({ screen: { mouse } }: Room, from: Place, to: Place) {
  await mouse.move(from.x, from.y)
  await mouse.down()
  await mouse.move(to.x, to.y, { steps: 5 })
  await mouse.up()
}

async function dragByFinger({ screen }: Room, from: Place, to: Place) {
  const session = await screen.context().newCDPSession(screen)
  await session.send('Emulation.setTouchEmulationEnabled', { enabled: true })
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: Place[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints })
  await touch('touchStart', from)
  for (const part of [0.3, 0.6, 1]) await touch('touchMove', { x: from.x + part * (to.x - from.x), y: from.y + part * (to.y - from.y) })
  await touch('touchEnd')
  await session.detach()
}
