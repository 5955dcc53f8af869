import { html, nothing, type TemplateResult } from 'lit-html'
import { nameLines, nameWidth } from '../../../page-kit/name-width'

export interface RosterCell {
  name: string
  /** Stands small below the name where there is room. */
  note?: string
  look: string
  title: string
  spoken: string
  isPressed?: boolean
  press: () => void
}

/** From this many pupils on, the names have all the room. */
const MANY = 40

/** The first part of a long name, which ends at a dot, and as much more as it takes to tell it from another pupil's. */
function calledBy(name: string, all: readonly RosterCell[]): string {
  let length = givenName(name).length
  const others = all.filter((other) => other.name !== name && givenName(other.name) === givenName(name))
  while (length < name.length && others.some((other) => other.name.startsWith(name.slice(0, length)))) length++
  return name.slice(0, length)
}
const givenName = (name: string) => name.split(/[·•]/)[0] || name
/** Where rows are low, a name below this width, in ems, is larger in one line than in two. */
const ONE_LINE = 7

function linesOf(name: string, all: readonly RosterCell[]): string[] {
  if (all.length < MANY) return nameLines(name)
  const called = calledBy(name, all)
  return nameWidth(called) < ONE_LINE ? [called] : nameLines(called)
}

/** Pupils in columns, as large as all of them fit. One that `scrolls` has room for whole names. */
export function roster(cells: readonly RosterCell[], columns: number, label: string, { scrolls = false } = {}): TemplateResult {
  const rows = Math.ceil(cells.length / columns)
  const isDense = cells.length >= MANY
  return html`<div class="roster-place">
    <ul class=${isDense ? 'roster dense' : 'roster'} aria-label=${label} style="--columns: ${columns}; --rows: ${rows}">
      ${cells.map(({ name, note, look, title, spoken, isPressed, press }) => {
        const lines = scrolls ? nameLines(name) : linesOf(name, cells)
        const width = Math.max(3, ...lines.map(nameWidth))
        return html`<li>
          <button class=${look} title=${title} aria-label=${spoken} aria-pressed=${isPressed ?? nothing} @click=${press}
            style="--width: ${width.toFixed(1)}; --lines: ${lines.length}">
            <b>${lines.map((line) => html`<span>${line}</span>`)}</b>${note && !isDense ? html`<small>${note}</small>` : nothing}
          </button>
        </li>`
      })}
    </ul>
  </div>`
}
