import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { row } from '../../../settings/kit/settings-fields'

const entered = ({ target }: Event) => (target as HTMLInputElement).value

/** Opens the system's colour picker. */
export const colourInput = (id: string, colour: string, change: (colour: string) => void) =>
  html`<input id=${id} class="colour" type="color" .value=${live(colour)} @input=${(event: Event) => change(entered(event))}>`

interface Slider {
  id: string
  label: string
  help?: string
  unit: string
  value: number
  least: number
  most: number
  step?: number
}

export const sizeSlider = ({ id, label, help, unit, value, least, most, step = 1 }: Slider, change: (size: number) => void) =>
  row(
    { id, label, help },
    html`<span class="size-slider">
      <input id=${id} type="range" min=${least} max=${most} step=${step} .value=${live(String(value))} aria-valuetext="${value}${unit}"
        @input=${(event: Event) => change(Number(entered(event)))}>
      <output for=${id}>${value}${unit}</output>
    </span>`,
  )
