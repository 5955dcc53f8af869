import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fakeMessage, openFakeScreen } from '../../../test/fake-screen'

test('banners take turns of 30 seconds until each has had its time, and are then shown without a break', async () => {
  const screen = openFakeScreen()
  screen.send('A', { popupDuration: 50 })
  await screen.clock.advance(10_000)
  screen.send('B', { popupDuration: 70 })
  assert.deepEqual(screen.countdown('A'), { endsAt: 30_000, waiting: 1 })

  await screen.clock.advance(200_000)
  assert.deepEqual(screen.log, [
    '0 A',
    '30000 -A',
    '30000 B',
    '60000 -B',
    '60000 A again after 30000',
    '80000 -A',
    '80000 B again after 30000',
    '120000 -B',
  ])
  assert.equal(screen.queue.busy(), false)
  assert.equal(screen.clock.waiting(), 0)
})

test('a banner that comes after 45 seconds ends the turn of the present one at once', async () => {
  const screen = openFakeScreen()
  screen.send('A')
  await screen.clock.advance(45_000)
  screen.send('B')
  await screen.clock.settle()
  assert.deepEqual(screen.log, ['0 A', '45000 -A', '45000 B'])
})

test('a banner that expires while it waits gives its turn back', async () => {
  const screen = openFakeScreen()
  screen.send('A', { popupDuration: 60 })
  screen.send('B', { expiresAt: new Date(20_000).toISOString() })
  await screen.clock.settle()
  assert.deepEqual(screen.countdown('A'), { endsAt: 30_000, waiting: 1 })
  await screen.clock.advance(20_000)
  assert.deepEqual(screen.countdown('A'), { endsAt: 60_000, waiting: 0 })
  await screen.clock.advance(60_000)
  assert.deepEqual(screen.log, ['0 A', '60000 -A'])
})

test('a message that was answered while another one had its turn does not come any more', async () => {
  const screen = openFakeScreen()
  screen.send('A', { messageId: 1 })
  screen.send('B', { popupDuration: 40 })
  await screen.clock.advance(31_000)
  screen.queue.withdraw('1')
  await screen.clock.advance(60_000)
  assert.deepEqual(screen.log, ['0 A', '30000 -A', '30000 B', '70000 -B'])

  screen.log.length = 0
  screen.send('C', { displayMode: 'popup', popupDuration: 40 })
  screen.send('D', { displayMode: 'popup', messageId: 4 })
  screen.queue.withdraw('4')
  await screen.clock.advance(60_000)
  assert.deepEqual(screen.log, ['91000 C', '131000 -C'])
})

test('a turn stands still while nobody can read the banner, whatever comes meanwhile, and then makes room for the next one in time', async () => {
  const screen = openFakeScreen()
  screen.send('A', { popupDuration: 300 })
  await screen.clock.advance(10_000)
  screen.phone(true)
  await screen.clock.advance(600_000)
  screen.send('B', { popupDuration: 20 })
  await screen.clock.advance(600_000)
  screen.phone(true)
  assert.deepEqual(screen.countdown('A'), { endsAt: 1_230_000, waiting: 1 })
  screen.phone(false)
  await screen.clock.advance(60_000)
  assert.deepEqual(screen.log, ['0 A', '1230000 -A', '1230000 B', '1250000 -B', '1250000 A again after 30000'])
})

test('a clock that is set hours back or ahead neither keeps a banner on the screen for hours nor takes it away', async () => {
  for (const hours of [-8, 8]) {
    const screen = openFakeScreen()
    screen.send('A', { popupDuration: 40 })
    await screen.clock.advance(10_000)
    screen.setClock(hours * 3_600_000)
    screen.send('B', { popupDuration: 20 })
    await screen.clock.advance(60_000)
    assert.deepEqual(screen.log, ['0 A', '30000 -A', '30000 B', '50000 -B', '50000 A again after 30000', '60000 -A'], `${hours}`)
  }
})

test('a message whose page has died before anybody saw it comes once more', async () => {
  const screen = openFakeScreen()
  for (const title of ['A', 'B']) screen.send(title, { displayMode: 'popup', popupDuration: 10 })
  screen.close('A')
  await screen.clock.advance(9000)
  assert.deepEqual(
    screen.queue.unseen().map(({ title }) => title),
    ['A'],
  )
  await screen.clock.advance(1000)
  screen.close('A')
  await screen.clock.advance(1000)
  assert.deepEqual(screen.log, ['0 A', '0 -A', '0 B', '10000 -B', '10000 A', '10000 -A'])
})

test('a banner whose page dies before its second turn does not come again and again', async () => {
  const screen = openFakeScreen()
  screen.send('A', { popupDuration: 50 })
  screen.send('B', { popupDuration: 20 })
  await screen.clock.advance(40_000)
  screen.hang(true)
  await screen.clock.advance(10_000)
  for (let times = 0; times < 3; times++) {
    screen.close('A')
    await screen.clock.settle()
  }
  assert.deepEqual(screen.log.slice(3), ['50000 -B', '50000 A again after 30000', '50000 -A'])
})

test('a message whose page does not come up on a busy PC is kept, holds up no other, and is tried again', async () => {
  const screen = openFakeScreen()
  screen.hang(true)
  screen.send('A', { displayMode: 'popup', popupDuration: 10 })
  for (let turn = 0; turn < 2; turn++) {
    await screen.clock.advance(15_000)
    screen.close('A')
  }
  await screen.clock.settle()
  assert.deepEqual([screen.queue.unseen().length, screen.queue.busy(), screen.queue.isOpening()], [1, false, false])
  screen.hang(false)
  screen.send('B', { displayMode: 'popup', popupDuration: 10 })
  await screen.clock.advance(179_000)
  assert.deepEqual(screen.log.slice(4), ['30000 B', '40000 -B'])
  screen.hang(true)
  await screen.clock.advance(1000)
  screen.close('A')
  screen.hang(false)
  await screen.clock.advance(600_000)
  assert.deepEqual(screen.log.slice(6), ['210000 A', '210000 -A', '570000 A', '580000 -A'])
  assert.equal(screen.queue.unseen().length, 0)
})

test('a page that was too slow gets more time, and comes as soon as others have loaded, but not with each of them', async () => {
  const screen = openFakeScreen()
  screen.hang(true)
  screen.send('A', { displayMode: 'popup', popupDuration: 10 })
  const fail = async () => {
    await screen.clock.settle()
    screen.close('A')
    await screen.clock.settle()
    screen.queue.notePageLoaded()
  }
  for (let times = 0; times < 4; times++) await fail()
  assert.deepEqual(screen.patience, [15_000, 30_000, 60_000])
  assert.equal(screen.queue.unseen().length, 1)
  screen.hang(false)
  await screen.clock.advance(360_000)
  assert.equal(screen.queue.unseen().length, 0)
  assert.deepEqual(screen.patience, [15_000, 30_000, 60_000, 60_000])
})

test('each lane shows one window; a later popup waits for its whole time, and what was closed by hand stays closed', async () => {
  const screen = openFakeScreen()
  screen.send('banner')
  screen.send('popup', { displayMode: 'popup', popupDuration: 40 })
  screen.send('second popup', { displayMode: 'popup', popupDuration: 40 })
  screen.send('safety', { displayMode: 'Daily-Safety-Fullscreen' })
  screen.send('late', { displayMode: 'fullscreen' })
  screen.queue.enqueue(fakeMessage('asked for', { displayMode: 'fullscreen', expiresAt: new Date(0).toISOString() }), { next: true })
  assert.deepEqual(screen.log, ['0 banner', '0 popup', '0 safety'])

  await screen.clock.settle()
  screen.close('safety')
  assert.deepEqual([screen.queue.busy(), screen.queue.isOpening('fullscreen'), screen.queue.isOpening('popup')], [true, true, false])
  await screen.clock.advance(80_000)
  assert.deepEqual(screen.log.slice(3), ['0 -safety', '0 asked for', '40000 -popup', '40000 second popup', '80000 -second popup'])
})

test('a message that somebody has put aside holds up no other, and still ends in time', async () => {
  const screen = openFakeScreen()
  screen.send('long', { displayMode: 'fullscreen', popupDuration: 60 })
  screen.send('urgent', { displayMode: 'fullscreen', popupDuration: 10 })
  await screen.clock.advance(5000)
  screen.putAside('long')
  await screen.clock.advance(60_000)
  assert.deepEqual(screen.log, ['0 long', '5000 urgent', '15000 -urgent', '60000 -long'])
  assert.equal(screen.queue.busy(), false)
})

test('the queue knows what the class has not seen, also while the client ends', async () => {
  const screen = openFakeScreen()
  const unseen = () => screen.queue.unseen().map(({ title }) => title)
  for (const title of ['A', 'B']) screen.send(title, { displayMode: 'popup' })
  screen.send('late', { displayMode: 'popup', expiresAt: new Date(1000).toISOString() })
  assert.deepEqual(unseen(), ['A', 'B', 'late'])
  await screen.clock.advance(1000)
  assert.deepEqual(unseen(), ['B'])

  screen.quit()
  screen.close('A')
  screen.send('C')
  await screen.clock.settle()
  assert.deepEqual(
    [unseen(), screen.log],
    [
      ['C', 'B'],
      ['0 A', '1000 -A'],
    ],
  )
})

test('messages that cannot be shown are passed over, and after `clear` none opens any more', async () => {
  const screen = openFakeScreen()
  screen.send('expired', { expiresAt: new Date(0).toISOString() })
  screen.send('broken')
  screen.send('refused')
  screen.send('good')
  screen.send('next', { displayMode: 'banner' })
  assert.deepEqual(screen.log, ['error broken', '0 good'])

  screen.close('good')
  screen.queue.clear()
  await screen.clock.advance(1000)
  assert.deepEqual(screen.log.slice(2), ['0 -good'])
  assert.equal(screen.queue.busy(), false)
})
