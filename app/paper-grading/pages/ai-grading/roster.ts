import { html, nothing, type TemplateResult } from 'lit-html'
import { calledAmong } from '../../../class-data/shared/pupils'
import { nameLines, nameWidth } from '../../../page-kit/name-width'
import { shortName } from './short-name'
import { page } from './state'

export interface RosterCell {
  name: string
  /** The name as it stands where there is no room for a note: with what tells it from another pupil's. */
  called?: string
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

/** Where rows are low, a name below this width, in ems, is larger in one line than in two. */
const ONE_LINE = 7

/** Makes a function that says what a pupil of this class is called where nothing but the name stands. */
export const calledNow = () =>
  calledAmong((page.context?.students ?? []).map(({ id, name, seatNumber }) => ({ id, name, number: seatNumber })))

const calledName = ({ called, name }: RosterCell) => called ?? name

function linesOf(cell: RosterCell, all: readonly RosterCell[]): string[] {
  if (all.length < MANY) return nameLines(cell.name)
  const short = shortName(calledName(cell), all.map(calledName))
  return nameWidth(short) < ONE_LINE ? [short] : nameLines(short)
}

/** Pupils in columns, as large as all of them fit. One that `scrolls` has room for whole names. */
export function roster(cells: readonly RosterCell[], columns: number, label: string, { scrolls = false } = {}): TemplateResult {
  const rows = Math.ceil(cells.length / columns)
  const isDense = cells.length >= MANY
  return html`<div class="roster-place">
    <ul class=${isDense ? 'roster dense' : 'roster'} aria-label=${label} style="--columns: ${columns}; --rows: ${rows}">
      ${cells.map((cell) => {
        const { note, look, title, spoken, isPressed, press } = cell
        const lines = scrolls ? nameLines(calledName(cell)) : linesOf(cell, cells)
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
