import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { BrowserWindow, Rectangle } from 'electron'
import type { Core } from '../../desktop/main/core'
import type { Appearance } from '../../desktop/main/stage'
import { hiddenBy } from './hidden-by'

const SCREEN = { x: 0, y: 0, width: 1920, height: 1080 }

type Message = Parameters<typeof hiddenBy>[0]
type Look = Partial<Message> & { isThere?: boolean; isMinimized?: boolean; givesWay?: boolean; makesRoom?: boolean; bounds?: Rectangle }

const message = (
  page: Message['page'],
  { isThere = true, isMinimized = false, givesWay = false, makesRoom = false, bounds = SCREEN, ...more }: Look = {},
): Message => ({
  page,
  priority: 'immediate',
  turn: { givesWay: () => givesWay, makesRoomFor: () => makesRoom },
  window: { isVisible: () => isThere, isMinimized: () => isMinimized, getBounds: () => bounds } as BrowserWindow,
  ...more,
})

const aside = message('fullscreen', { isThere: false, makesRoom: true })
const question: Appearance = { kind: 'confirmation', origin: 'local', state: 'shown' }
const quiz: Appearance = { kind: 'quiz', origin: 'local', state: 'shown', startedAt: 1 }
const phoneAt = (place: Rectangle): Appearance => ({ kind: 'call', origin: 'live', state: 'shown', place })

/** What hides the first of these messages, each of which lies above those before it. */
function hidesFirst(all: readonly [Message, ...Message[]], ...appearances: Appearance[]) {
  const above = all.slice(1).flatMap(({ window }) => (window.isVisible() && !window.isMinimized() ? window : []))
  return hiddenBy(all[0], all, { layers: { seenAbove: () => above }, stage: { now: () => appearances } } as unknown as Core)
}

test('a message is hidden by what fills the screen in front of it, by a question, by the phone on its words, and by people', () => {
  const film = message('fullscreen')
  const reminder = message('fullscreen', { priority: 'local-recurring' })
  const banner = message('banner', { bounds: { ...SCREEN, height: 150 } })
  const phone = phoneAt({ x: 600, y: 140, width: 600, height: 700 })
  const cases: [what: string, hiddenBy: ReturnType<typeof hiddenBy>, expected: ReturnType<typeof hiddenBy>][] = [
    ['alone', hidesFirst([film]), undefined],
    ['below a banner', hidesFirst([film, banner]), undefined],
    ['below the next message', hidesFirst([film, message('daily-safety-display')]), 'message'],
    ['just before the next one is there', hidesFirst([film, message('fullscreen', { isThere: false })]), 'message'],
    ['below one that was minimised', hidesFirst([film, message('fullscreen', { isMinimized: true })]), undefined],
    ['minimised itself', hidesFirst([message('fullscreen', { isMinimized: true }), film], phone), 'people'],
    ['a reminder below a message, which would be no news later', hidesFirst([reminder, film]), undefined],
    ['a text behind a question that was there before', hidesFirst([film], question), undefined],
    ['a film that has had its time, behind a question', hidesFirst([message('fullscreen', { givesWay: true })], question), 'question'],
    ['a film behind a quiz that came before it', hidesFirst([film], quiz), undefined],
    ['a film that makes room for a quiz', hidesFirst([aside], quiz), 'quiz'],
    ['a text in front of a quiz for which a later film makes room', hidesFirst([film, aside], quiz), undefined],
    ['below the phone', hidesFirst([film], phone), 'phone'],
    ['a banner of which the phone covers the lower edge', hidesFirst([banner], phone), undefined],
    ['a banner below the whole phone', hidesFirst([banner], phoneAt(SCREEN)), 'phone'],
  ]
  for (const [what, hidden, expected] of cases) assert.equal(hidden, expected, what)
})
