import assert from 'node:assert/strict'
import { before, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { Frame } from 'playwright-core'
import { listWindows, passTime, setClock } from '../browser-shell/control'
import { openClassroom } from './classroom'
import { openClassTool } from './main-window'
import type { Room } from './room'

let room: Room

before(async () => {
  room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
})

const openExam = () => openClassTool(room, '考试大屏', '课堂应用')
const pass = (minutes: number) => passTime(room.client.process, minutes * 60_000)
const press = (exam: Frame, name: string) => exam.getByRole('button', { name, exact: true }).click()

/** The buttons come with any key, and stay as long as somebody goes through them with the keyboard. */
async function touch(exam: Frame, name: string) {
  const button = exam.getByRole('button', { name, exact: true })
  await button.press('Shift')
  await button.click()
}

/** The handle at the screen's edge, which children could press beside the exam. */
const handle = () => room.screen.locator('iframe[data-page="edge-shortcuts"]').first()

const fillsScreen = async () =>
  (await listWindows(room.client.process)).some(({ page, fullScreen }) => page === 'dashboard-shell' && fullScreen)

test('an exam fills the screen, warns before its end, and goes on after the client was killed', async () => {
  const exam = await openExam()
  await exam.getByRole('tab', { name: '高中' }).click()
  await exam.getByRole('button', { name: '语文' }).click()
  await exam.getByLabel('考试时长').fill('60')
  await exam.getByRole('checkbox', { name: '第几试室' }).check()
  await exam.getByLabel('试室编号').fill('03')
  await exam.getByRole('switch', { name: '摄像头预览' }).click()
  await exam.getByText('当前：').waitFor()
  await press(exam, '启动考试大屏')
  await exam.getByText('考试进行中').waitFor()
  await exam.getByText('第03试室').waitFor()
  await exam.waitForFunction(() => (document.querySelector('video')?.videoWidth ?? 0) > 0)
  assert.equal(await fillsScreen(), true)
  await handle().waitFor({ state: 'hidden' })

  await pass(45)
  await exam.getByText('距离收卷不足15分钟').waitFor()
  await pass(10)
  await exam.getByText('距离收卷不足5分钟').waitFor()

  room.client.process.kill('SIGKILL')
  await room.client.ended
  await room.restart()
  // A client that starts anew has the real time again.
  const later = await openExam()
  await later.getByText(/剩余 5\d:\d\d/).waitFor()
  await press(later, '返回考试大屏')
  await later.getByRole('heading', { name: '语文' }).waitFor()
  await touch(later, '延时5分钟')
  await press(later, '确认')
  await later.getByText('65 分钟').waitFor()

  await touch(later, '开启摄像头')
  await later.locator('video').waitFor()
  await pass(66)
  await later.getByText('请停止作答').waitFor()
  await later.locator('video').waitFor({ state: 'detached' })
  await touch(later, '返回设置')
  await later.getByText('本场考试已结束').waitFor()
  await handle().waitFor()
  assert.equal(await fillsScreen(), false)
})

test('a running exam gives way to a new one only when somebody confirms that, and details may still be added to it', async () => {
  const exam = await openExam()
  await press(exam, '启动考试大屏')
  await touch(exam, '返回设置')
  await exam.getByRole('checkbox', { name: '试卷页数' }).check()
  await exam.getByLabel('科目', { exact: true }).fill('地理')
  await press(exam, '启动考试大屏')
  await exam.getByText('请填写试卷页数').first().waitFor()
  await exam.getByRole('textbox', { name: '试卷页数' }).fill('5')
  await press(exam, '启动考试大屏')
  await exam.getByText('确认结束当前考试并开启新的一场？').waitFor()
  await press(exam, '取消')
  await press(exam, '返回考试大屏')
  await exam.getByRole('heading', { name: '语文' }).waitFor()
  await exam.getByText('5页').waitFor()
  await touch(exam, '结束考试')
  // The system takes Esc for itself when a page fills the screen.
  await exam.evaluate(() => document.exitFullscreen())
  await exam.getByText('确认提前结束').waitFor({ state: 'detached' })
  await press(exam, '返回考试大屏')
  await touch(exam, '结束考试')
  await press(exam, '确认')
  await exam.getByText('请停止作答').waitFor()
  await touch(exam, '返回设置')
})

test('the buttons leave the screen again after one was pressed, though the mouse stays there', async () => {
  const exam = await openExam()
  await press(exam, '全屏预览')
  await exam.getByRole('heading', { level: 1 }).click()
  await press(exam, '开启摄像头')
  await exam.getByRole('button', { name: '关闭摄像头' }).first().waitFor()
  await exam.waitForFunction(() => getComputedStyle(document.querySelector('.controls') as Element).opacity === '0')
  await touch(exam, '返回设置')
})

test('an exam goes on as before when the clock of the PC is set', async () => {
  const exam = await openExam()
  await press(exam, '启动考试大屏')
  const begun = exam.locator('aside dd').first()
  const clock = await begun.innerText()
  await setClock(room.client.process, -3_600_000)
  await begun.filter({ hasNotText: clock }).waitFor()
  await exam.getByText('考试进行中').waitFor()
  await setClock(room.client.process, 0)
  await begun.filter({ hasText: clock }).waitFor()
  await touch(exam, '返回设置')

  await openClassTool(room, '课程表')
  await setClock(room.client.process, 3_600_000)
  await wait(1500)
  const later = await openExam()
  await later.getByText(/剩余 (60|5\d):\d\d/).waitFor()
  await setClock(room.client.process, 0)
})

test('a class keeps the exams that it holds again and again', async () => {
  const exam = await openExam()
  await exam.getByLabel('考试名称').fill('周测')
  await press(exam, '保存为自定义模式')
  await exam.getByText('自定义考试模式已保存到本机。').waitFor()
  await exam.getByRole('tab', { name: '小学' }).click()
  await room.restart()
  const later = await openExam()
  await later.getByRole('tab', { name: '自定义' }).click()
  await later.getByLabel('考试名称').fill('期末')
  await later.getByRole('button', { name: /^周测 · / }).click()
  assert.equal(await later.getByLabel('考试名称').inputValue(), '周测')
  await press(later, '删除模式周测')
  await press(later, '确认')
  await later.getByText('填写下方科目和时长').waitFor()
})
