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

/** So many, and the names have all the room. */
const MANY = 40

/** What somebody with a long name is called by, unless another one is too. */
function calledBy(name: string, all: readonly RosterCell[]): string {
  const own = givenName(name)
  return all.filter((other) => givenName(other.name) === own).length > 1 ? name : own
}
const givenName = (name: string) => name.split(/[·•]/)[0] || name

/** Pupils in columns, as large as all of them fit. */
export function roster(cells: readonly RosterCell[], columns: number, label: string): TemplateResult {
  const rows = Math.ceil(cells.length / columns)
  const isDense = cells.length >= MANY
  return html`<div class="roster-place">
    <ul class=${isDense ? 'roster dense' : 'roster'} aria-label=${label} style="--columns: ${columns}; --rows: ${rows}">
      ${cells.map(({ name, note, look, title, spoken, isPressed, press }) => {
        const lines = nameLines(isDense ? calledBy(name, cells) : name)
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
