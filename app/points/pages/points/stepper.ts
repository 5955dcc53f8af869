import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { pointsValue } from '../../shared/points-categories'

/** A number of points that is typed or, at a board without a keyboard, pressed up and down. An empty one stays empty. */
export function stepper(label: string, value: string, change: (value: string) => void) {
  const key = (by: number, sign: string, name: string) => {
    const next = () => Number.isNaN(Number.parseInt(value, 10)) || change(String(pointsValue(String(Number.parseInt(value, 10) + by))))
    return html`<button type="button" aria-label=${name} @click=${next}>${sign}</button>`
  }
  return html`<div class="stepper" role="group" aria-label=${label}>
    ${key(-1, '−', '减 1')}
    <input type="number" name="points" min="1" max="100" aria-label=${label} .value=${live(value)}
      @input=${({ target }: Event) => change((target as HTMLInputElement).value)}>
    ${key(1, '+', '加 1')}
  </div>`
}
