import { pageMode } from '../../../display-settings/shared/desktop-settings'
import { element } from '../../../page-kit/element'
import type { ResolvedSafetyTip } from '../../../welcome/shared/welcome-quotes'
import type { DynamicDesktopSnapshot } from '../../shared/snapshot'
import { largestThatFits, overflows, setText, unit } from './measure'
import { isCustom, shown } from './shown'
import { steadyTime } from './steady-time'

// The day's advice along the lower edge, one page of it at a time.

const TURN_MS = 120_000
const DEFAULT: ResolvedSafetyTip = { text: '课间不追逐打闹，上下楼梯靠右慢行。', kind: 'safety' }

let tips: ResolvedSafetyTip[] = []
let signature = ''
let index = 0
let page = 0
let nextAt = 0
/** The pages of the current tip in the custom layout, and what they were made for. */
let cut = { key: '', pages: [''] }
let fitted = ''

const current = () => tips[index] ?? DEFAULT
const titleOf = (all: readonly ResolvedSafetyTip[]) => (all.every(({ kind }) => kind === 'health') ? '健康提示' : '每日安全')

export function adoptTips({ data, classId, date }: DynamicDesktopSnapshot): void {
  const found = new Map<string, ResolvedSafetyTip>()
  for (const { text, kind } of data.safetyTips ?? []) {
    const words = text.trim()
    if (words && !found.has(words)) found.set(words, { text: words, kind })
  }
  const next = found.size ? [...found.values()] : [{ ...DEFAULT, text: data.safety?.trim() || DEFAULT.text }]
  const same = JSON.stringify([classId, date, next])
  if (same === signature) return
  signature = same
  tips = next
  index = 0
  page = 0
  nextAt = steadyTime() + TURN_MS
}

/** Shows the next page when it is time. True when it did, since that page may be higher. */
export function turnTips(now: number): boolean {
  if (!nextAt || now < nextAt || shown.display === 'question') return false
  renderSafety(true)
  nextAt = now + TURN_MS
  return true
}

export function renderSafety(advance = false): void {
  const place = element('safetyText')
  if (!place.clientWidth) return
  // Measuring costs more than anything else here, and mostly nothing has changed.
  const state = () =>
    JSON.stringify([signature, index, page, place.clientWidth, element('safety').clientHeight, innerWidth, shown.settings])
  if (!advance && state() === fitted) return
  place.style.removeProperty('max-height')
  place.style.removeProperty('font-size')
  if (pageMode(shown.settings, 'safety') !== 'single' || !renderCompleteSafety(place)) {
    const pages = isCustom() ? cutToFit : cutByCount
    let all = pages(place)
    page = Math.min(page, all.length - 1)
    if (advance && (page += 1) >= all.length) {
      page = 0
      index = (index + 1) % Math.max(1, tips.length)
      all = pages(place)
    }
    setText(place, all[page] ?? '')
    setText(element('safetyTitleText'), titleOf([current()]))
  }
  fitted = state()
}

/** All tips at once, in smaller type if need be. False when they would be too small to read. */
function renderCompleteSafety(place: HTMLElement): boolean {
  const all = tips.length ? tips : [DEFAULT]
  const line = ({ text, kind }: ResolvedSafetyTip) => (all.length > 1 && kind === 'health' ? `健康提示 · ${text}` : text)
  setText(place, all.map(line).join('\n'))
  if (!isCustom()) place.style.maxHeight = `${Math.max(56 * unit(), Math.floor(0.2 * element('sheet').clientHeight))}px`
  if (shrink(place, 12 * unit())) {
    setText(element('safetyTitleText'), titleOf(all))
    return true
  }
  place.style.removeProperty('max-height')
  place.style.removeProperty('font-size')
  return false
}

/** Makes the type smaller until the text fits. False when it does not even at the least size. */
function shrink(place: HTMLElement, least: number): boolean {
  let size = Math.floor(Number.parseFloat(getComputedStyle(place).fontSize))
  while (overflows(place) && size > least) {
    size -= 1
    place.style.fontSize = `${size}px`
  }
  return !overflows(place)
}

/** Cuts the current tip into pages of two lines, less two characters, since lines do not break evenly. */
function cutByCount(place: HTMLElement): string[] {
  const { fontSize, paddingLeft, paddingRight } = getComputedStyle(place)
  const width = place.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight)
  const capacity = Math.max(1, Math.floor(width / Number.parseFloat(fontSize)) * 2 - 2)
  const characters = [...current().text]
  const pages: string[] = []
  for (let first = 0; first < characters.length; first += capacity) pages.push(characters.slice(first, first + capacity).join(''))
  return pages
}

function cutToFit(place: HTMLElement): string[] {
  const { text } = current()
  if (!place.clientHeight) return [text]
  setText(place, text)
  shrink(place, 16 * unit())
  const { fontSize, lineHeight } = getComputedStyle(place)
  const key = JSON.stringify([text, place.clientWidth, place.clientHeight, fontSize, lineHeight])
  if (key === cut.key) return cut.pages
  const characters = [...text]
  const pages: string[] = []
  while (characters.length) {
    const count = largestThatFits(characters.length, (most) => {
      setText(place, characters.slice(0, most).join(''))
      return !overflows(place)
    })
    pages.push(characters.splice(0, count).join(''))
  }
  cut = { key, pages: pages.length ? pages : [''] }
  return cut.pages
}
