import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Frame } from 'playwright-core'
import { openClassroom } from './classroom'
import { openArea } from './main-window'
import { pressAtOnce } from './touch'

const press = (page: Frame, name: string) => page.getByRole('button', { name, exact: true }).click()

test('pupils write to their teacher with a phrase of their own, and say what they cannot write', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  const { school } = room
  const page = await openArea(room, '联系老师')
  const letter = page.getByPlaceholder('请输入要发送给老师的文字消息...')
  const code = page.getByLabel('操作码', { exact: true })

  await page.getByLabel('新的快捷语').fill('老师，  请尽快回教室。')
  await press(page, '新增')
  await page.getByText('自定义快捷语已保存到本机。').waitFor()
  await page.getByRole('button', { name: '老师请尽快回教室' }).click()
  assert.equal(await letter.inputValue(), '老师， 请尽快回教室。')

  for (let digit = 0; digit < 7; digit++) await press(page, '0')
  assert.equal(await code.inputValue(), '000000')
  await press(page, '发送文字消息')
  await page.getByText('操作码不正确，请重新输入').waitFor()
  assert.deepEqual([await letter.inputValue(), await code.inputValue()], ['老师， 请尽快回教室。', ''])
  await press(page, '7')
  await page.getByRole('button', { name: '发送文字消息' }).dblclick()
  await page.getByText('文字消息发送成功').waitFor()
  assert.deepEqual(
    school.studentMessages.of().map(({ content }) => content),
    ['老师， 请尽快回教室。'],
  )
  // The next child finds neither the code nor the message of this one.
  assert.deepEqual([await letter.inputValue(), await code.inputValue()], ['', ''])

  school.delay('student-messages', 600_000)
  await letter.fill('老师，投影仪坏了')
  await press(page, '7')
  await press(page, '发送文字消息')
  await school.waitFor(() => school.received.requests.some(({ status, path }) => path.includes('from-student') && !status), 'the message')
  await school.stop()
  await page.getByText('老师可能没有收到，请再发一次或拨打老师').waitFor()
  assert.deepEqual([await letter.inputValue(), await code.inputValue()], ['老师，投影仪坏了', ''])
  school.recover()
  await school.start()

  // Each press begins or ends it once, and the code is typed right after that.
  await page.getByRole('button', { name: '开始说话' }).dblclick()
  await page.getByText('录音中，请说话...').waitFor()
  await pressAtOnce(page.getByRole('button', { name: '4', exact: true }))
  await page
    .getByRole('time')
    .getByText(/00:0[2-9]/)
    .waitFor()
  await page.getByRole('button', { name: '停止说话' }).dblclick()
  await pressAtOnce(page.getByRole('button', { name: '2', exact: true }))
  assert.equal(await code.inputValue(), '42')
  await page.getByRole('button', { name: '发送', exact: true }).dblclick()
  await page.getByText('语音消息已发送给老师').waitFor()
  const [, spoken, ...others] = school.studentMessages.of()
  assert.deepEqual(others, [])
  const { bytes = Buffer.alloc(0), durationMs = 0 } = spoken?.voice ?? {}
  // Two bytes for each of 16,000 samples a second; the microphone of a busy machine leaves some out.
  const part = (bytes.length - 44) / 32 / durationMs
  assert.ok(part > 0.5 && part < 1.5, `${bytes.length} bytes for ${durationMs} ms`)
  assert.ok(new Set(bytes.subarray(44)).size > 10, 'the voice is silent')

  // The microphone is off once the window was put away.
  await press(page, '开始说话')
  await page.getByRole('time').getByText('00:01').waitFor()
  await (await room.page('dashboard-shell')).getByRole('button', { name: '最小化' }).click()
  await page.getByText('录音完成', { exact: false }).first().waitFor({ state: 'attached' })
})

test('a code that was typed before speaking is still there afterwards', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  const { clock } = room.screen
  await clock.install()
  const page = await openArea(room, '联系老师')
  const code = page.getByLabel('操作码', { exact: true })

  for (const digit of '101') await press(page, digit)
  await press(page, '开始说话')
  await page.getByRole('time').getByText('00:01').waitFor()
  // It ends by itself after two minutes.
  for (let seconds = 0; seconds < 125; seconds += 25) await clock.runFor(25_000)
  await page.getByText('录音完成').first().waitFor()
  await clock.runFor(40_000)
  assert.equal(await code.inputValue(), '101')
  await clock.runFor(30_000)
  assert.equal(await code.inputValue(), '')
  await page.getByText('文字和语音消息均需填写操作码。').waitFor()

  for (const digit of '101') await press(page, digit)
  await press(page, '发送')
  await page.getByText('语音消息已发送给老师').waitFor()
})

test('nobody sends what another child has left, nor under its code', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  const { clock } = room.screen
  await clock.install()
  const page = await openArea(room, '联系老师')
  const letter = page.getByPlaceholder('请输入要发送给老师的文字消息...')
  const code = page.getByLabel('操作码', { exact: true })

  for (const digit of '101') await press(page, digit)
  // The next child writes at once, and slowly.
  for (const words of ['老师', '老师，马浩宇', '老师，马浩宇又打我了']) {
    await letter.fill(words)
    await clock.fastForward(50_000)
  }
  assert.equal(await code.inputValue(), '')
  await page.getByLabel('新的快捷语').fill('马浩宇又打我了')
  await press(page, '开始说话')
  await page
    .getByRole('time')
    .getByText(/00:0[1-9]/)
    .waitFor()
  await press(page, '停止说话')
  await page.getByText('录音完成').first().waitFor()
  await clock.fastForward(290_000)
  assert.equal(await letter.inputValue(), '老师，马浩宇又打我了')
  await clock.fastForward(20_000)
  await page.getByText('等待录音').waitFor()
  assert.deepEqual([await letter.inputValue(), await page.getByLabel('新的快捷语').inputValue()], ['', ''])

  // What is on its way when the time is over is still there when it does not arrive.
  room.school.delay('student-messages', 600_000)
  await letter.fill('老师，投影仪坏了')
  await press(page, '7')
  await press(page, '发送文字消息')
  await clock.fastForward(310_000)
  assert.equal(await letter.inputValue(), '老师，投影仪坏了')
})
