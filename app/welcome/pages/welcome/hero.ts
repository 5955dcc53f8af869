import { html, render, type TemplateResult } from 'lit-html'
import { ask, listen } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { everySecond } from '../../../page-kit/every-second'
import { type IconName, icon } from '../../../page-kit/icons'
import type { ExamCountdownSettings } from '../../../widgets/shared/countdown-settings-model'
import { countdownLines, dateLine, getLunarDate, timeLine } from '../../shared/clock-lines'
import { type Sky, type WeatherReport, weatherWords } from '../../shared/weather'

const SLIDE_MS = 30_000

const SKIES: Record<Sky, IconName> = {
  clear: 'sun',
  partly: 'sun-cloud',
  cloudy: 'cloud',
  fog: 'fog',
  rain: 'rain',
  snow: 'snow',
  thunder: 'thunder',
}

/** Lets the time, the weather and the exam countdown take turns. Returns a function that asks for the latter two again. */
export function startHero(): () => void {
  const place = element('heroTopRotator')
  const begun = performance.now()
  let weather: WeatherReport | undefined
  let exam: ExamCountdownSettings | undefined
  let examNote = '倒计时加载中...'

  function draw() {
    const now = Date.now()
    const slides = [clockSlide(now), weatherSlide(weather), countdownSlide(now)]
    const shown = Math.floor((performance.now() - begun) / SLIDE_MS) % slides.length
    render(
      html`${slides.map((slide, index) => html`<div class="slide" aria-hidden=${index !== shown}>${slide}</div>`)}
        <p class="dots" aria-hidden="true">${slides.map((_, index) => html`<i ?data-shown=${index === shown}></i>`)}</p>`,
      place,
    )
  }

  function countdownSlide(now: number) {
    const { label, days, note } = exam ? countdownLines(exam, now) : { label: '中考', days: '--', note: '' }
    return html`<b class="large">${days}<small>天</small></b><p>${label}</p><p class="small">${examNote || note}</p>`
  }

  function showExam(settings: ExamCountdownSettings) {
    exam = settings
    examNote = ''
    draw()
  }
  listen('exam-countdown-settings-updated', showExam)

  everySecond(draw)

  return () => {
    const failed = (error: unknown) => console.warn('[welcome]', error)
    ask('get-welcome-weather')
      .then((report) => {
        weather = report
        draw()
      })
      .catch(failed)
    ask('get-exam-countdown-settings')
      .then(showExam)
      .catch((error) => {
        if (!exam) examNote = '倒计时加载失败'
        failed(error)
      })
  }
}

const clockSlide = (now: number) =>
  html`<time class="large">${timeLine(now)}</time><p>${dateLine(now)}</p><p class="small">${getLunarDate(now)}</p>`

function weatherSlide(report?: WeatherReport): TemplateResult {
  const { temperature, description, place, sky } = weatherWords(report)
  return html`<b class="large">${sky && icon(SKIES[sky])}${temperature}</b><p>${description}</p><p class="small">${place}</p>`
}
