import { tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { everySecond } from '../../../page-kit/every-second'

const READ_MS = 5000

/** Tells once of each text that somebody has had before their eyes for some seconds, whole and without a break. */
export function reportRead(): void {
  let seen = new Map<string, number>()
  const told = new Set<string>()

  everySecond(() => {
    const now = performance.now()
    seen = new Map((document.hasFocus() ? inSight() : []).map((id) => [id, seen.get(id) ?? now]))
    const read = [...seen].filter(([id, since]) => now - since >= READ_MS && !told.has(id)).map(([id]) => id)
    for (const id of read) told.add(id)
    if (read.length) tell('wallpaper-inbox-read', read)
  })
}

function inSight(): string[] {
  const list = element('messages')
  const { top, bottom } = list.getBoundingClientRect()
  return [...list.querySelectorAll<HTMLElement>('[data-text]')]
    .filter((card) => {
      const box = card.getBoundingClientRect()
      return box.width > 0 && box.top >= top && box.bottom <= bottom
    })
    .map((card) => card.dataset.text ?? '')
}
