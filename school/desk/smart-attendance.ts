import { html, nothing } from 'lit-html'
import type { RollCallKind } from '../features/smart-attendance'
import { addTab, clock, school } from './kit'
import type { DeskClass } from './state'

const KINDS: Record<RollCallKind, string> = { photo: '教室照片', auto: '自动点名', single: '单张点名', board: '在教室里点名' }
const STATES = { asked: '等待教室响应', running: '进行中', review: '等待确认', done: '已完成', failed: '失败', stopped: '已停止' }
const STATUSES = { present: '出勤', late: '迟到', leave: '请假', absent: '缺勤', unknown: '未确认' }

addTab({
  group: '同学',
  title: '智能考勤',
  view: ({ id, smartAttendance }) => html`
    <div class="row">
      ${Object.entries(KINDS).map(
        ([kind, label]) =>
          html`<button class="button soft" @click=${() => school.smartAttendance.start(kind as RollCallKind, id)}>${label}</button>`,
      )}
      <button class="button quiet" @click=${() => school.smartAttendance.stop(id)}>全部停止</button>
    </div>
    <p class="faint">没有接上学校的计数程序时，人数只是示例，不是从照片里数出来的。</p>
    ${smartAttendance.length ? smartAttendance.map(drawRollCall) : html`<p class="faint">还没有点过名。教室的摄像头会在后台完成。</p>`}
  `,
})

type RollCall = DeskClass['smartAttendance'][number]

function drawRollCall({ id, kind, state, results, picture, annotated, failure }: RollCall) {
  const counts = Object.entries(STATUSES).flatMap(([status, label]) => {
    const count = results.filter((result) => result.status === status).length
    return count ? [`${label} ${count} 人`] : []
  })
  const missing = results.filter(({ status }) => status === 'absent').map(({ name }) => name)
  return html`
    <div class="card roll-call">
      <div class="row">
        <b>${KINDS[kind]}</b><span class="faint">${clock(Number(id.replace('roll-', '')))}</span>
        <span class=${state === 'failed' ? 'state failed' : 'state'}>${STATES[state]}</span>
        ${state === 'review' ? html`<button class="button" @click=${() => school.smartAttendance.confirm(id)}>确认入库</button>` : nothing}
      </div>
      ${failure ? html`<p>${failure}</p>` : nothing}
      ${counts.length ? html`<p>${counts.join('，')}${missing.length ? `：${missing.join('、')}` : ''}</p>` : nothing}
      ${annotated || picture ? html`<img src=${annotated || picture} alt=${KINDS[kind]} />` : nothing}
    </div>`
}
