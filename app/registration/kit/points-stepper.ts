import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { between } from '../../desktop/shared/read'

/**
 * A number of points that is typed or, at a board without a keyboard, pressed up and down. An empty one stays empty. Goes
 * with operation-page.css.
 */
export function pointsStepper(
  label: string,
  value: string,
  change: (value: string) => void,
  { lowest = 1, highest = 100 }: { lowest?: number; highest?: number } = {},
) {
  const key = (by: number, sign: string, name: string) => {
    const next = () => {
      const entered = Number.parseInt(value, 10)
      if (!Number.isNaN(entered)) change(String(between(entered + by, lowest, highest)))
    }
    return html`<button type="button" aria-label=${name} @click=${next}>${sign}</button>`
  }
  return html`<div class="stepper" role="group" aria-label=${label}>
    ${key(-1, '−', '减 1')}
    <input type="number" name="points" min=${lowest} max=${Number.isFinite(highest) ? highest : nothing} aria-label=${label} .value=${live(value)}
      @input=${({ target }: Event) => change((target as HTMLInputElement).value)}>
    ${key(1, '+', '加 1')}
  </div>`
}
