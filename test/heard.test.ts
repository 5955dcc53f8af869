import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openClassroom } from './classroom'
import type { Room } from './room'

/** The school speaks six characters in a second. */
const voice = (text: string) => `/public/tts/${Buffer.from(text).toString('base64url')}.wav`

/** Runs in every page: notes when a sound begins and ends, with the words that it says. */
function noteSounds() {
  const note = (what: string) => {
    const heard = JSON.parse(localStorage.getItem('heard') ?? '[]')
    localStorage.setItem('heard', JSON.stringify([...heard, what]))
  }
  const { play } = HTMLMediaElement.prototype
  HTMLMediaElement.prototype.play = function () {
    const name = /tts\/([\w-]+)/.exec(this.src)?.[1]?.replace(/-/g, '+').replace(/_/g, '/') ?? ''
    const words = new TextDecoder().decode(Uint8Array.from(atob(name), (letter) => letter.charCodeAt(0))).slice(0, 3)
    let isOn = false
    const turn = (on: boolean) => () => {
      if (isOn !== on) note(`${on ? 'begins' : 'ends'} ${words}`)
      isOn = on
    }
    this.addEventListener('playing', turn(true))
    for (const end of ['pause', 'emptied']) this.addEventListener(end, turn(false))
    return play.call(this)
  }
}

async function listen(room: Room) {
  await room.screen.context().addInitScript(noteSounds)
  await room.screen.reload()
  const heard = () => room.screen.evaluate((): string[] => JSON.parse(localStorage.getItem('heard') ?? '[]'))
  return {
    heard,
    until: (wanted: string, times = 1) =>
      room.screen.waitForFunction(
        ([what, count]) => JSON.parse(localStorage.getItem('heard') ?? '[]').filter((one: string) => one === what).length >= count,
        [wanted, times] as const,
      ),
  }
}

test('voices and texts that come together are heard one after the other, also after a call and when their time on the screen is over', async () => {
  const room = await openClassroom({ loggedIn: true })
  const { heard, until } = await listen(room)
  const { school } = room
  await school.connected()
  const said = (text: string, seconds: number) => text + '。'.repeat(seconds * 6 - text.length)
  school.broadcasts.send({ displayMode: 'banner', messageType: 'audio', mediaUrl: voice(said('第一条', 3)), popupDuration: 2 })
  await until('begins 第一条')
  school.broadcasts.send({ displayMode: 'banner', content: said('第二条', 3), enableTTS: true, popupDuration: 2 })
  school.broadcasts.send({ displayMode: 'popup', messageType: 'audio', mediaUrl: voice(said('第三条', 2)) })
  await until('begins 第二条')
  school.voiceCall.ring()
  await until('ends 第二条')
  await room.gone('banner')
  school.voiceCall.hangUp()
  await until('ends 第二条', 2)
  // The popup need not wait for the banner's time to be over.
  const order = ['第一条', '第三条', '第二条', '第二条'].flatMap((text) => [`begins ${text}`, `ends ${text}`])
  assert.deepEqual(await heard(), order)
})
