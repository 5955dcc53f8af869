import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import type { ReceivedFile } from '../../media/shared/channels'
import { type BroadcastMessage, normalizeGatewayMessage } from '../shared/broadcast-message'
import { createDisplayIntake } from './display-intake'
import { createFileAddress } from './file-address'

const ORIGIN = 'http://school.test:80'
const picture = (senderAccountId: number, name: string, more: object = {}) => ({
  messageType: 'file',
  senderAccountId,
  content: `${ORIGIN}/${name}`,
  fileName: name,
  ...more,
})

test('pictures that one teacher sends in one go come as one group, before what follows them', async () => {
  const { clock, send, shown, files } = openIntake()
  send(picture(1, 'a.jpg'))
  await clock.advance(1000)
  send(picture(1, 'b.PNG'))
  await clock.advance(1400)
  send(picture(1, 'c.gif'))
  await clock.advance(1499)
  assert.deepEqual(shown, [])
  await clock.advance(1)
  assert.deepEqual(shown.splice(0), ['image_group a.jpg b.PNG c.gif'])

  send(picture(1, 'd.jpg'))
  send(picture(2, 'e.jpg'))
  send({ content: '上课' })
  send(picture(2, 'f.jpg', { needsConfirmation: true }))
  send(picture(2, 'g.jpg'))
  await clock.advance(1500)
  assert.deepEqual(shown, ['file d.jpg', 'file e.jpg', 'text 上课', 'file f.jpg', 'file g.jpg'])
  await clock.advance(500)
  assert.deepEqual(
    files.map(({ fileName }) => fileName),
    ['d.jpg', 'e.jpg', 'f.jpg', 'g.jpg'],
  )

  // Pictures to be printed are fetched one by one, and do not join the others.
  files.length = shown.length = 0
  for (const name of ['h.jpg', 'i.jpg']) send(picture(1, name, { metadata: { enablePrinting: true, printCopies: 2 } }))
  assert.equal(files.length, 2, 'also when the PC is switched off in this moment')
  send(picture(1, 'j.jpg'))
  await clock.advance(1500)
  assert.deepEqual(shown, ['image_group h.jpg i.jpg', 'file j.jpg'])
  assert.deepEqual(
    files.map(({ fileName, printOptions }) => [fileName, printOptions.printCopies]),
    [
      ['h.jpg', 2],
      ['i.jpg', 2],
      ['j.jpg', 0],
    ],
  )
})

test('the teacher’s words are shown and spoken, also when an address came along', async () => {
  const { clock, send, shown, messages } = openIntake()
  const mediaUrl = `${ORIGIN}/uploads/a.png`
  const spoken = () => messages.splice(0).map(({ type, content, message, textDescription }) => [type, content, message, textDescription])
  send({ messageType: 'text', mediaUrl, content: '下午大扫除' })
  send({ messageType: 'notice', mediaUrl, metadata: { content: '明天停课' } })
  send({ messageType: 'text', content: `${ORIGIN}/report` })
  assert.deepEqual(spoken(), [
    ['text', '下午大扫除', '下午大扫除', ''],
    ['notice', '明天停课', '明天停课', ''],
    ['text', `${ORIGIN}/report`, `${ORIGIN}/report`, ''],
  ])
  shown.length = 0
  send({ messageType: 'image', mediaUrl, content: '春游', fileName: 'a.png' })
  await clock.advance(1500)
  assert.deepEqual(shown, ['image_group a.png'])
  assert.deepEqual(
    messages.map(({ imageGroup, textDescription }) => [imageGroup[0]?.url, textDescription]),
    [[mediaUrl, '春游']],
  )
})

test('pictures that wait at a logout are not shown to the next class', async () => {
  const { clock, send, shown, intake } = openIntake()
  send(picture(1, 'a.jpg'))
  assert.equal(intake.waitingPictures().length, 1)
  intake.clear()
  await clock.advance(5000)
  assert.deepEqual(shown, [])
})

test('a file is fetched and printed as asked, and one without a usable address says so', async () => {
  const { clock, send, files, errors } = openIntake()
  const file = (content: string, metadata: object = {}) => send({ messageType: 'file', content, fileName: 'x', metadata })
  file('/uploads/a.docx', { fileType: 'application/vnd.openxmlformats-officedocument', printCopies: 30 })
  file('http://old.test/b', { enablePrinting: '1' })
  file('https://c.test/c', { enablePrinting: 1, printCopies: 3 })
  file('https://c.test/d', { printCopies: -2 })
  for (const address of ['', 'javascript:alert(1)', '\\\\pc\\share\\e.exe', '//pc/share', 'file://pc/share', 'file:///etc/passwd'])
    file(address)
  await clock.advance(500)
  assert.deepEqual(
    files.map(({ url, printOptions }) => [url, printOptions.enablePrinting, printOptions.printCopies]),
    [
      [`${ORIGIN}/uploads/a.docx`, true, 1],
      ['http://school.test/b', true, 1],
      ['https://c.test/c', true, 3],
      ['https://c.test/d', false, 0],
    ],
  )
  assert.deepEqual(errors, ['', '', '', '', ...Array(6).fill('文件地址无效')])
})

function openIntake() {
  const clock = createFakeClock()
  const shown: string[] = []
  const messages: BroadcastMessage[] = []
  const errors: string[] = []
  const files: ReceivedFile[] = []
  const intake = createDisplayIntake({
    clock,
    isQuiting: () => false,
    fileAddress: createFileAddress({
      legacyHost: () => 'old.test',
      currentHost: () => 'school.test',
      resolveServerUrl: (path) => ORIGIN + path,
    }),
    enrichTeacherDisplayData: (message) => message,
    showStudentPointsReward: () => false,
    fetchFile: (file) => void files.push(file),
    enqueue(message) {
      const { type, content, fileName, imageGroup, contentError } = message
      messages.push(message)
      shown.push([type, ...(imageGroup.length ? imageGroup.map((entry) => entry.fileName) : [fileName || content])].join(' '))
      errors.push(contentError)
    },
    showBroadcastWindow: () => assert.fail('no reminder of this PC'),
  })
  const send = (frame: object) => intake.processMessageData(normalizeGatewayMessage(frame, { classId: 7, now: clock.now() }))
  return { clock, shown, messages, errors, files, intake, send }
}
