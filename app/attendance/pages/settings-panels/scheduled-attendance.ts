import { html } from 'lit-html'
import { dailyPlan } from '../../../confirmations/kit/daily-plan'
import { type Outcome, orThrow } from '../../../desktop/shared/outcome'
import { ask } from '../../../page-kit/channels'
import { choice, row } from '../../../settings/kit/settings-fields'
import type { SettingsForm, SettingsPanel } from '../../../settings/kit/settings-panel'
import {
  type AttendancePlanConfig,
  type AttendanceSession,
  DEFAULTS,
  LABELS,
  normalizeConfig,
  type SchoolStage,
  SESSIONS,
} from '../../shared/attendance-plans'

/** The settings as people edit them: every choice is a word. */
type Values = Omit<AttendancePlanConfig, 'timeoutMinutes' | 'defaultOnTimeout'> & { waits: '2' | '3' | '5'; untouched: 'all' | 'nobody' }
type Form = SettingsForm<Values>

const QUICK_TIMES: Record<Exclude<AttendanceSession, 'morning'> | SchoolStage, string[]> = {
  secondary: ['07:30', '07:40', '07:50', '08:00'],
  primary: ['08:00', '08:10', '08:15', '08:20'],
  afternoon: ['13:40', '13:50', '14:00', '14:10'],
  evening: ['18:30', '19:00', '19:10', '19:30'],
}
const STAGES = { secondary: '初中', primary: '小学' }

const toForm = ({ timeoutMinutes, defaultOnTimeout, ...others }: AttendancePlanConfig): Values => ({
  ...others,
  waits: `${timeoutMinutes}`,
  untouched: defaultOnTimeout ? 'all' : 'nobody',
})
const fromForm = ({ waits, untouched, ...others }: Partial<Values>): Partial<AttendancePlanConfig> => ({
  ...others,
  ...(waits && { timeoutMinutes: Number(waits) as AttendancePlanConfig['timeoutMinutes'] }),
  ...(untouched && { defaultOnTimeout: untouched === 'all' }),
})

function chooseStage(form: Form, schoolStage: SchoolStage) {
  const { plans } = form.values
  const morning = { ...plans.morning, time: DEFAULTS[schoolStage].morning }
  form.edit(
    { schoolStage, plans: { ...plans, morning } },
    `已载入${STAGES[schoolStage]}${morning.time}；下午及其他手动设置保留，点击保存后生效。`,
  )
}

function restoreTimes(form: Form) {
  const { schoolStage, plans } = form.values
  const times = DEFAULTS[schoolStage]
  const usual = (session: AttendanceSession) => ({ ...plans[session], time: times[session] })
  form.edit(
    { plans: { morning: usual('morning'), afternoon: usual('afternoon'), evening: usual('evening') } },
    `已恢复${STAGES[schoolStage]}${times.morning}、下午${times.afternoon}、晚自习${times.evening}，执行星期与开关保留；点击保存后生效。`,
  )
}

const drawPlan = (form: Form, session: AttendanceSession) =>
  dailyPlan(form, {
    session,
    title: `${LABELS[session]}考勤`,
    usual: QUICK_TIMES[session === 'morning' ? form.values.schoolStage : session],
    preview: { label: `预览${LABELS[session]}弹窗`, open: () => preview(session) },
  })

const drawPlans = (form: Form) => html`
  ${row(
    { label: '学段默认时间', id: 'attendanceConfirmationSchoolStage' },
    html`<div id="attendanceConfirmationSchoolStage" class="tabs" role="group">
      ${(['secondary', 'primary'] as const).map(
        (stage) => html`<button aria-pressed=${stage === form.values.schoolStage} @click=${() => chooseStage(form, stage)}>
          ${STAGES[stage]} · 默认${DEFAULTS[stage].morning}</button>`,
      )}
    </div>`,
  )}
  <div id="attendanceConfirmationPlans">${SESSIONS.map((session) => drawPlan(form, session))}</div>`

const drawBehavior = (form: Form) => html`
  ${choice(form, 'untouched', {
    id: 'attendanceConfirmationTimeoutEnabled',
    label: '无人操作后的默认登记',
    help: '只有窗口实际显示且完全无人操作时才会默认登记全勤；点击“否”后立即停止计时。',
    options: { all: '启用默认全勤', nobody: '仅人工确认' },
  })}
  ${choice(form, 'waits', {
    id: 'attendanceConfirmationTimeout',
    label: '等待时长',
    options: { '2': '2分钟', '3': '3分钟', '5': '5分钟' },
  })}
  ${choice(form, 'displayMode', {
    id: 'attendanceConfirmationMode',
    label: '异常登记的默认方式',
    help: '座位号／座位表切换和状态按钮均固定在考勤窗口底部。',
    options: { numbers: '座位号点选', seats: '座位表' },
  })}`

async function preview(session: AttendanceSession): Promise<Outcome> {
  const outcome = await ask('attendance-confirmation-open', { session })
  return outcome.success ? { success: true, message: '已打开预览；不会保存真实考勤。' } : outcome
}

export default {
  id: 'scheduledAttendanceTab',
  tabs: ['attendance/plans', 'attendance/behavior'],
  title: '定时确认考勤',
  load: async () => toForm(orThrow(await ask('attendance-confirmation-settings-get')).config),
  async save(edited, { values }) {
    // What cannot be followed is told before the school is asked.
    normalizeConfig(values)
    const outcome = await ask('attendance-confirmation-settings-save', fromForm(edited))
    return outcome.success ? { success: true, stored: toForm(outcome.config) } : outcome
  },
  saveLabel: () => '保存考勤设置',
  saved: '考勤设置已保存。默认时间不会影响已完成的本时段考勤。',
  draw: (form) => (form.tab === 'attendance/plans' ? drawPlans(form) : drawBehavior(form)),
  drawButtons: (form) => html`
    <button id="attendanceConfirmationReset" class="button quiet" ?disabled=${form.busy} @click=${() => restoreTimes(form)}>恢复默认时间</button>`,
} satisfies SettingsPanel<Values>
