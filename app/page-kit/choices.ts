import { html } from 'lit-html'

/** One out of a few, as buttons side by side under their title. Goes with operation-page.css. */
export const choices = <Value extends string>(
  title: string,
  options: readonly (readonly [value: Value, label: string])[],
  { chosen, choose, columns = 2 }: { chosen: Value | undefined; choose: (value: Value) => void; columns?: number },
) => html`<fieldset class="choices" style="--columns: ${columns}">
    <legend>${title}</legend>
    ${options.map(
      ([value, label]) => html`<button type="button" aria-pressed=${value === chosen} @click=${() => choose(value)}>${label}</button>`,
    )}
  </fieldset>`
