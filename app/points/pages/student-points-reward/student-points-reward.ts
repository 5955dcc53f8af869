import { html, nothing, render } from 'lit-html'
import { chinaDate } from '../../../desktop/shared/china-time'
import { listen, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { emptyBar } from '../../../page-kit/empty-bar'
import { fitText } from '../../../page-kit/fit-text'
import { jointedName } from '../../../page-kit/jointed-name'
import { nameLines, nameWidth } from '../../../page-kit/name-width'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { type RewardRankingEntry, type StudentPointsReward, shortName, signed } from '../../shared/reward'
import { petPicture } from '../pet-picture'
import { playEffects } from './effects'

const PODIUM = 3

let timer = 0

listen('student-points-reward-data', renderReward)

function renderReward(reward: StudentPointsReward) {
  const { studentName, reason, points, petType, petStage, petImageUrl, ranking, durationMs, together } = reward
  takeNoPress()
  // Emptied first, so that the next reward comes with the same movement as the first.
  render(nothing, element('reward'))
  document.body.className = points < 0 ? 'deduction' : 'praise'
  render(
    html`
      ${
        together.length
          ? renderTogether(together)
          : html`<section class="hero">
        <div class="figure">
          ${petPicture({ kind: petType, stage: petStage, picture: petImageUrl })}
          <b class="score" style="--width: ${signed(points).length}">${signed(points)}</b>
        </div>
        <h1 style="--width: ${nameWidth(studentName)}">${studentName}</h1>
        <p id="reason"><span>${reason}</span></p>
      </section>`
      }
      ${ranking.length ? renderRanking(ranking) : nothing}
      <footer>
        <time></time>
        <button title="立即关闭" aria-label="立即关闭" @click=${() => requestCloseRewardWindow('manual')}>×</button>
        <i></i>
      </footer>`,
    element('reward'),
  )
  if (!together.length) fitText(element('reason'))
  playEffects(element('effects') as HTMLCanvasElement, points)
  startCloseCountdown(durationMs)
}

/** The pupils of several rewards, as large as their number allows. */
function renderTogether(pupils: StudentPointsReward['together']) {
  const columns = Math.ceil(Math.sqrt(pupils.length * 0.8))
  const rows = Math.ceil(pupils.length / columns)
  return html`<section class="together" style="--columns: ${columns}; --rows: ${rows}">
    <h2>刚才有${pupils.length}位同学得到了积分评价</h2>
    <ul>${pupils.map(({ name, points }) => {
      const lines = nameLines(name)
      return html`<li class=${points < 0 ? 'less' : ''}>
        <b style="--width: ${Math.max(...lines.map(nameWidth))}; --lines: ${lines.length}">${lines.map((line) => html`<span>${line}</span>`)}</b>
        <strong>${signed(points)}</strong>
      </li>`
    })}</ul>
  </section>`
}

/** The first three stand on steps, the best in the middle. */
function renderRanking(ranking: readonly RewardRankingEntry[]) {
  const [first, second, third] = ranking
  return html`<section class="ranking">
    <h2>积分排行榜</h2>
    <ol class="podium">
      ${[second, first, third].map((entry) => entry && html`<li data-rank=${entry.rank}><em>第${entry.rank}名</em>${drawEntry(entry)}</li>`)}
    </ol>
    <ol class="others">${ranking.slice(PODIUM).map((entry) => html`<li><em>${entry.rank}</em>${drawEntry(entry)}</li>`)}</ol>
    <time>${chinaDate(Date.now())}</time>
  </section>`
}

const drawEntry = ({ name, points, delta, petImageUrl }: RewardRankingEntry) => html`
  ${petPicture({ kind: name, stage: 5, picture: petImageUrl })}
  <b style="--width: ${nameWidth(shortName(name))}">${jointedName(shortName(name))}</b>
  <small class=${delta > 0 ? 'more' : ''}>${delta ? signed(delta) : ''}</small>
  <strong>${points}</strong>`

function startCloseCountdown(durationMs: number) {
  const end = performance.now() + durationMs
  const [words, bar] = ['footer time', 'footer i'].map((name) => element('reward').querySelector(name))
  clearInterval(timer)
  timer = window.setInterval(draw, 250)
  draw()
  emptyBar(bar, durationMs)

  function draw() {
    const left = end - performance.now()
    if (words) words.textContent = `${Math.max(0, Math.ceil(left / 1000))} 秒后关闭`
    if (left <= 0) requestCloseRewardWindow('countdown')
  }
}

function requestCloseRewardWindow(reason: 'manual' | 'countdown') {
  clearInterval(timer)
  tell('close-student-points-reward-window', reason)
}
