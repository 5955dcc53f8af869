import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { answerFileDialog } from '../browser-shell/control'
import { openClassroom } from './classroom'
import { openSettings } from './main-window'
import { READY } from './room'

test('whoever sets the camera up sees whom the PC counts, on a video and live, and corrects it', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  const settings = await openSettings(room, '通用设置', '摄像头')
  await settings.getByText('诊断工具').click()
  await settings.getByRole('button', { name: '打开人数检测测试' }).click()
  const page = await room.page('person-count-test')
  await page.waitForSelector(READY)
  const press = (name: string) => page.getByRole('button', { name }).click()

  const video = join(room.userData, '早读 1#.mp4')
  writeFileSync(video, '')
  const chosen = answerFileDialog(room.client.process, [video])
  await press('选择视频')
  await chosen
  await page.getByText('早读 1#.mp4').waitFor()
  await press('分析视频片段')
  await page.getByText('分析完成：抽取 12 帧，稳定人数 3，最多 4。').waitFor()
  const { args } = await room.programs.whenTold('person-count')
  assert.deepEqual([args[args.indexOf('--video') + 1], args[args.indexOf('--start-seconds') + 1]], [video, '60'])
  await press('65.0 秒')
  await page.getByText('显示第 2 帧：4 人。').waitFor()

  await press('启动摄像头')
  await page.getByText('摄像头已启动').waitFor()
  await press('开始实时检测')
  await page.getByText('实时跟踪中：跟踪 3 人').waitFor()
  await press('停止实时检测')
  await press('标注模式')
  await page.locator('#overlay').click({ position: { x: 400, y: 20 } })
  await page.getByText('误检 0 / 漏检 1').waitFor()
  const download = room.screen.waitForEvent('download')
  await press('导出训练样本')
  const samples = JSON.parse(readFileSync(await (await download).path(), 'utf8'))
  assert.deepEqual([samples.frames.length, samples.frames[0].annotations.missedPoints.length], [1, 1])
})
