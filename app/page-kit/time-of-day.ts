import { html, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'

/** A time of day, `HH:MM`, as two lists that a finger can use. */
export function timeOfDay(time: string, change: (time: string) => void, { label }: { label: string }): TemplateResult {
  const [hour = '', minute = ''] = time.split(':')
  const part = (name: string, chosen: string, count: number, take: (value: string) => string) => html`
    <select class="input numbers" aria-label="${label}${name}"
      @change=${({ target }: Event) => change(take((target as HTMLSelectElement).value))}>
      ${Array.from({ length: count }, (_, value) => String(value).padStart(2, '0')).map(
        (value) => html`<option .selected=${live(value === chosen)}>${value}</option>`,
      )}
    </select>`
  return html`<span class="time-of-day">
    ${part('小时', hour, 24, (value) => `${value}:${minute}`)}时${part('分钟', minute, 60, (value) => `${hour}:${value}`)}分
  </span>`
}
