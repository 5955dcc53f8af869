import assert from 'node:assert/strict'
import { test } from 'node:test'
import { MEDIA } from '../school/media-list'
import { openClassroom } from './classroom'
import { openSettings } from './main-window'

test('a server dies in the middle of a broadcast: the class goes on with the next, and sees each message once', async () => {
  const room = await openClassroom({ loggedIn: true, standbys: true })
  const { school } = room
  await room.screen.context().addInitScript(watchPopups)
  await school.connected()
  const messages: string[] = []
  const send = () => {
    const content = `第${messages.length + 1}条`
    messages.push(content)
    return school.broadcasts.send({ content, displayMode: 'popup', popupDuration: 1 })
  }
  const received = (ids: string[]) => Promise.all(ids.map(school.broadcasts.acknowledged))

  await received([send()])
  const underWay = [send(), send()]
  await school.stop('primary8')
  await received([...underWay, send()])
  // The file's address is that of the server that has gone.
  const { pathname } = new URL(MEDIA.letter.mediaUrl, school.origin)
  school.broadcasts.send({ messageType: 'file', ...MEDIA.letter, mediaUrl: school.origin + pathname })
  await school.waitFor(() => school.received.requests.some(({ path, status }) => path === pathname && status === 200))

  await school.start('primary8')
  const catchUps = () => school.received.requests.filter(({ path }) => path.endsWith('catch-up'))
  const { length } = catchUps()
  await school.waitFor(() => catchUps().length > length, 'the class to be back at the main server')
  await received([send()])

  const shown = async (): Promise<string[]> => JSON.parse(await room.screen.evaluate(() => localStorage.getItem('shown') ?? '[]'))
  while ((await shown()).length < messages.length) await room.letPass(2500)
  await room.letPass(10_000)
  assert.deepEqual(await shown(), messages)
})

test('a teacher sees which servers answer, and brings back a class that the school no longer knows', async () => {
  const room = await openClassroom({ loggedIn: true, standbys: true, args: ['--show-main-window'] })
  const { school } = room
  await school.connected()
  await school.stop('standbyTencent')
  const settings = await openSettings(room, '运行状态', '连接状态')
  const press = (name: string) => settings.getByRole('button', { name }).click()
  await press('连接测试')
  await settings.getByText('测试完成。').waitFor()
  assert.deepEqual(await settings.locator('.routes h3').allInnerTexts(), ['8号服务器\n可用', '9号备用服务器\n备用', '备用服务器\n不可用'])
  await press('复制诊断结果')
  await settings.getByRole('button', { name: '已复制诊断结果' }).waitFor()

  school.refuseIdentity('DEVICE_NOT_REGISTERED')
  school.dropConnections()
  await settings.getByText('连接已断开，等待重连').waitFor()
  const { length } = school.received.frames
  await press('修复连接')
  await school.waitFor(() => school.received.frames.length > length, 'the class to try again')
  school.recover()
  await settings.getByText('已通过服务器身份验证。').waitFor()
  await school.connected()
})

/** Runs in every page; notes which message a popup shows. */
function watchPopups() {
  if (!location.pathname.endsWith('/popup.html')) return
  const observer = new MutationObserver(() => {
    const [message] = /第\d+条/.exec(document.body?.textContent ?? '') ?? []
    if (!message) return
    observer.disconnect()
    localStorage.setItem('shown', JSON.stringify([...JSON.parse(localStorage.getItem('shown') ?? '[]'), message]))
  })
  observer.observe(document, { childList: true, subtree: true, characterData: true })
}
