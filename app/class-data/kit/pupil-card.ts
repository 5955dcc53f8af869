import { html, nothing } from 'lit-html'
import { nameLines, nameWidth } from '../../page-kit/name-width'

/** What a card says beside a pupil's name and number. */
export interface PupilNote {
  /** A word or two: `迟到`. */
  note?: string
  /** `now`: this is the pupil whom the page is about at the moment. */
  tone?: 'good' | 'warn' | 'danger' | 'info' | 'now'
  /** The card has just changed, and beats once. */
  isNew?: boolean
}

export interface PupilCard extends PupilNote {
  name: string
  number?: string
  title?: string
  /** What is read aloud instead, where the card alone does not say who it is. */
  label?: string
  /** Solid green. */
  chosen?: boolean
  /** Without it the card cannot be pressed. */
  press?: () => void
}

/**
 * A pupil among the class, with a name as large as its card lets it be: a long one stands on one line or on two, whichever
 * is larger. Goes with seat-chart.css; the card fills its place in a grid. Uses no channels.
 */
export function pupilCard({ name, number = '', note = '', tone, title = name, label, isNew, chosen, press }: PupilCard) {
  const [first, second] = nameLines(name, 3)
  // Names of two and three characters are of one size.
  const flat = Math.max(3, nameWidth(name))
  const parted = second ? Math.max(3, nameWidth(first ?? ''), nameWidth(second)) : 2 * flat
  const content = html`<b style="--flat: ${flat}; --parted: ${parted}">${first}${second ? html`<wbr>${second}` : nothing}</b>${
    note || number ? html`<small>${number}${note ? html`<i>${note}</i>` : nothing}</small>` : nothing
  }`
  if (!press) return html`<div class="pupil" title=${title} data-tone=${tone ?? nothing} ?data-new=${isNew}>${content}</div>`
  return html`<button type="button" class="pupil" title=${title} data-tone=${tone ?? nothing} ?data-new=${isNew}
    aria-label=${label ?? nothing} aria-pressed=${Boolean(chosen)} @click=${press}>${content}</button>`
}
