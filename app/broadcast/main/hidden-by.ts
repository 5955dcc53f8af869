import type { BrowserWindow } from 'electron'
import type { Core } from '../../desktop/main/core'
import { overlap } from '../../desktop/main/window-bounds'
import { type DisplayPage, fillsScreen } from './display-window'
import type { MessageTurn, Sight } from './message-turn'

interface Message {
  page: DisplayPage
  window: BrowserWindow
  priority: 'immediate' | 'local-recurring'
  turn: Pick<MessageTurn, 'givesWay' | 'makesRoomFor'>
}

/** The messages that fill the screen and were opened after this one. `all` has them in that order. */
export const openedSince = <One extends Message>(message: One, all: readonly One[]): One[] =>
  all.slice(all.indexOf(message) + 1).filter(({ page, window }) => fillsScreen(page) && !window.isMinimized())

/** What keeps the class from reading a message. */
export function hiddenBy<One extends Message>(
  message: One,
  all: readonly One[],
  { layers, stage }: Pick<Core, 'layers' | 'stage'>,
): Sight['hiddenBy'] {
  const { page, window, priority, turn } = message
  if (window.isMinimized()) return 'people'
  const appearances = stage.now()

  // A reminder ends in its time, whatever covers it: later it would be no news.
  if (fillsScreen(page) && priority === 'immediate') {
    const makesRoom = ({ turn }: Message) => appearances.some(({ startedAt }) => startedAt !== undefined && turn.makesRoomFor(startedAt))
    if (makesRoom(message)) return 'quiz'
    const above = layers.seenAbove(window)
    // Its film does not go on for the moment until the next one is there, or is back.
    const isComing = openedSince(message, all).some((one) => !one.window.isVisible() && !makesRoom(one))
    if (isComing || all.some((one) => fillsScreen(one.page) && above.includes(one.window))) return 'message'
    // Its film would drown what the class has to answer.
    if (turn.givesWay() && appearances.some(({ kind, givesWay }) => kind === 'confirmation' && !givesWay)) return 'question'
  }

  const phone = appearances.find(({ kind }) => kind === 'call')?.place
  const { height, ...place } = window.getBounds()
  // On a small screen, the phone always reaches a little over the lower edge of a banner, which can still be read.
  const words = { ...place, height: page === 'banner' ? height / 2 : height }
  return phone && overlap(phone, words) ? 'phone' : undefined
}
