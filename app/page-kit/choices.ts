import { html, nothing } from 'lit-html'

/** A longer label gets the room of two. */
const LONG = 8

/** One out of a few, as buttons side by side under their title. Goes with operation-page.css. */
export const choices = <Value extends string>(
  title: string,
  options: readonly (readonly [value: Value, label: string])[],
  {
    chosen,
    choose,
    columns = 2,
    more,
  }: {
    chosen: Value | undefined
    choose: (value: Value) => void
    columns?: number
    /** Stands behind the options, as a button that adds another one. */
    more?: unknown
  },
) => html`<fieldset class="choices" style="--columns: ${columns}">
    <legend>${title}</legend>
    ${options.map(
      ([value, label]) => html`<button type="button" class=${label.length > LONG ? 'long' : nothing} aria-pressed=${value === chosen}
          @click=${() => choose(value)}>${label}</button>`,
    )}
    ${more}
  </fieldset>`
