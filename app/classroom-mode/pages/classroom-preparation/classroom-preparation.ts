import { html, render } from 'lit-html'
import { MODE_NAMES, readMode } from '../../../desktop/shared/classroom-modes'

// This page lies over whatever the screen shows, for the minute before a session. Nobody presses anything here.

const LEAVING_MS = 450
const address = new URLSearchParams(location.search)
const name = MODE_NAMES[readMode(address.get('mode')) ?? 'reading']
const startAt = Number(address.get('startAt'))

function draw(): void {
  const seconds = Math.max(0, Math.ceil((startAt - Date.now()) / 1000))
  render(
    html`<svg viewBox="0 0 1800 400" preserveAspectRatio="none" aria-hidden="true">
        <path d="M40 120C260 40 620 70 960 48s640-30 800 14c-60 40 20 70-20 120 60 46-40 84-10 130-300 60-620 20-900 44S240 380 60 338c40-46-40-70-6-112-50-30 20-70-14-106z"/>
        <path class="light" d="M70 150c300-70 900-50 1640-70M90 316c500 50 1100-10 1600-10"/>
      </svg>
      <main aria-label="同学们，${name}马上开始，请做好准备。">
        <p>同学们，</p>
        <h1>${name}马上开始，请做好准备。</h1>
        <p class="left">还有 <b>${seconds}</b> 秒</p>
      </main>`,
    document.body,
  )
}

draw()
setInterval(draw, 250)
setTimeout(() => document.body.classList.add('leaving'), Math.max(0, startAt - Date.now() - LEAVING_MS))
