import { html, nothing } from 'lit-html'
import type { RunMode } from '../../app/classroom-mode/shared/classroom-session'
import { type ClassroomMode, MODE_NAMES, MODES } from '../../app/desktop/shared/classroom-modes'
import { icon } from '../../app/page-kit/icons'
import { addTab, choices, school } from './kit'
import type { DeskClass } from './state'

let mode: ClassroomMode = 'reading'
let runMode: RunMode = 'window'

const STATES: Readonly<Record<string, string>> = {
  sampling: '正在评分',
  starting: '准备中',
  paused: '已暂停',
  error: '声音异常',
  ended: '已结束',
}

addTab({
  group: '课堂',
  title: '早午读',
  view: ({ id, classroomMode }) => html`
    ${progress(classroomMode)}
    <h2>现在开始</h2>
    <div class="row">
      <div class="tabs">${choices(MODE_NAMES, mode, (next) => {
        mode = next
      })}</div>
      <div class="tabs">${choices({ window: '全屏', silent: '静默' }, runMode, (next) => {
        runMode = next
      })}</div>
      <button class="button" @click=${() => school.classroomMode.start(mode, { runMode }, id)}>${icon('play')}开始${MODE_NAMES[mode]}</button>
      <button class="button soft" @click=${() => school.classroomMode.stop(id)}>结束</button>
    </div>
    ${(['reading', 'noon'] as const).map((each) => plan(each, classroomMode, id))}
    <p class="faint">自习的计划和任务只在教室里设置。</p>
  `,
})

function progress({ report, ranked, days }: DeskClass['classroomMode']) {
  if (!report) return html`<p class="faint">教室还没有开始过早读、午读或自习。</p>`
  const { state, reason, score, validSeconds, trend } = report
  const points = trend.map(({ v }, index) => (v === null ? '' : `${index * 5},${60 - v * 0.6}`)).filter(Boolean)
  return html`<div class="card">
    <p><b>${MODE_NAMES[report.mode]}${report.runMode === 'silent' ? '（静默）' : ''} · ${STATES[state] ?? state}</b> ${reason}</p>
    <p>得分 <b>${score ?? '—'}</b> · 有效 ${Math.floor(validSeconds / 60)} 分钟${ranked ? ' · 正在参与班级对比' : ''} · 已存 ${days} 天记录</p>
    <svg viewBox="0 0 300 60" height="60" aria-hidden="true"><polyline points=${points.join(' ')} fill="none" stroke="#0f7b5f" stroke-width="2" /></svg>
  </div>`
}

function plan(of: 'reading' | 'noon', { plans, contents }: DeskClass['classroomMode'], id: number) {
  const own = plans[MODES.indexOf(of)]
  if (!own) return nothing
  const { start, end, enabled } = own
  const save = (event: SubmitEvent) => {
    event.preventDefault()
    const form = new FormData(event.target as HTMLFormElement)
    const said = (name: string) => String(form.get(name) ?? '')
    void school.classroomMode.plan(of, { start: said('start'), end: said('end'), enabled: form.has('enabled') }, id)
    if (said('content') !== (contents[of]?.text ?? '')) void school.classroomMode.write(of, said('content'), id)
  }
  return html`<h2>${MODE_NAMES[of]}</h2>
    <form class="row" @submit=${save}>
      <input class="input" style="width: auto" type="time" name="start" aria-label="${MODE_NAMES[of]}开始" .defaultValue=${start} />
      <input class="input" style="width: auto" type="time" name="end" aria-label="${MODE_NAMES[of]}结束" .defaultValue=${end} />
      <label class="check"><input type="checkbox" name="enabled" .defaultChecked=${enabled} />到点自动开始</label>
      <input class="input grow" name="content" aria-label="今日${MODE_NAMES[of]}内容" placeholder="今天读什么" .defaultValue=${contents[of]?.text ?? ''} />
      <button class="button soft">保存${MODE_NAMES[of]}</button>
    </form>`
}
