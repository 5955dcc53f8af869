import { html } from 'lit-html'
import { addTab, choices, school } from './kit'

const SKIES = { 0: '晴', 2: '多云', 45: '雾', 61: '小雨', 73: '中雪', 95: '雷阵雨' }

addTab({
  group: '教室电脑',
  title: '天气',
  view: ({ weather: { sky, city, cities } }) => html`
    <p class="faint">教室电脑隔一段时间才问一次天气。</p>
    <div class="options">
      <div class="field">
        <span>教室在</span>
        <div class="tabs">${choices(Object.fromEntries(cities.map((name) => [name, name])), city, school.weather.move)}</div>
      </div>
      <label class="field">
        <span>气温 ℃</span>
        <input
          class="input"
          type="number"
          .value=${String(sky.temperature_2m)}
          @change=${(event: Event) => school.weather.change({ temperature_2m: (event.target as HTMLInputElement).valueAsNumber })}
        />
      </label>
      <div class="field">
        <span>天气</span>
        <div class="tabs">
          ${choices(SKIES, sky.weather_code as keyof typeof SKIES, (code) => school.weather.change({ weather_code: Number(code) }))}
        </div>
      </div>
    </div>
  `,
})
