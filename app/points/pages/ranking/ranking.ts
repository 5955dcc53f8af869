import { html, nothing, render, svg } from 'lit-html'
import { classToolData } from '../../../class-data/kit/class-tool-data'
import { followOwnClass } from '../../../connection/kit/own-class'
import { failure } from '../../../desktop/shared/outcome'
import { ask, tell } from '../../../page-kit/channels'
import { icon } from '../../../page-kit/icons'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { drawWindowHead } from '../../../page-kit/window-head'
import { averagePoints, type PointsRow } from '../../shared/points-statistics'

const LENGTHS = [10, 20, 50, 100]

let classId = ''
let className = ''
let limit = 20
let rows: readonly PointsRow[] = []
let status = '加载中...'
let newest = 0

followOwnClass((own) => {
  classId = own.classId
  className = own.className
  classToolData.bind(classId)
  void load()
})
classToolData.subscribe(({ keys }) => {
  if (keys.includes('ranking')) return load()
})
takeNoPress()

/** The ranking that is known stays on view until the answer comes; a failure takes its place. */
async function load(): Promise<void> {
  const ticket = ++newest
  draw()
  if (!classId) return
  const answer = await ask('get-ranking-data', { classId, limit }).catch((error: Error) => failure(error.message))
  if (ticket !== newest) return
  if (answer.success) rows = answer.data
  else console.warn('[ranking]', answer.message)
  status = answer.success ? '暂无排行榜数据' : '加载失败，请稍后重试'
  draw(!answer.success)
}

function draw(hasFailed = false) {
  // There may be more pupils than were asked for, of whom these figures would say nothing.
  const isWhole = rows.length < limit
  const totals = [
    ...(isWhole ? [['参与学生数', rows.length, '人'] as const] : []),
    ['最高积分', rows[0]?.total ?? 0, '分'] as const,
    ...(isWhole ? [['平均积分', averagePoints(rows), '分'] as const] : []),
  ]
  const choose = (length: number) => {
    limit = length
    void load()
  }
  drawWindowHead({
    beside: html`<p>${className || (classId ? '未知班级' : '加载中...')}</p>
      <dl>${totals.map(([label, figure, unit]) => html`<div><dt>${label}</dt><dd>${figure}<small>${unit}</small></dd></div>`)}</dl>`,
    close: () => tell('close-ranking-window'),
  })
  render(
    html`
      <main class="scroll" tabindex="0">
        ${rows.length && !hasFailed ? html`<ol>${rows.map(drawRow)}</ol>` : html`<p class="empty" role="status">${icon('chart')}<b>${status}</b></p>`}
      </main>
      <footer>
        <div class="tabs" role="group" aria-label="显示人数">
          ${LENGTHS.map((length) => html`<button type="button" aria-pressed=${length === limit} @click=${() => choose(length)}>前${length}名</button>`)}
        </div>
        <button type="button" class="button soft icon-only" aria-label="刷新" title="刷新" @click=${load}>${icon('refresh')}</button>
      </footer>`,
    document.body,
  )
}

const drawRow = ({
  place,
  name,
  total,
  earnedCount,
  deductedCount,
  records,
}: PointsRow) => html`<li data-place=${place <= 3 ? place : nothing}>
  <span class="badge">${place === 1 ? CROWN : nothing}${place}</span>
  <b class="name" title=${name}>${name}</b>
  <span class="counts">加分次数 ${earnedCount}<i></i>扣分次数 ${deductedCount}<i></i>总记录 ${records}</span>
  <b class="total">${total > 0 ? '+' : ''}${total}<small>分</small></b>
</li>`

const CROWN = html`<svg viewBox="0 0 24 14" aria-hidden="true">${svg`<path d="M3 13 1 3l6 4 5-6 5 6 6-4-2 10z"/>`}</svg>`
