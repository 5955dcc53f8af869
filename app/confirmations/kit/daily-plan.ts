import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { Outcome } from '../../desktop/shared/outcome'
import { timeOfDay } from '../../page-kit/time-of-day'
import { weekdays } from '../../settings/kit/settings-fields'
import type { SettingsForm } from '../../settings/kit/settings-panel'
import type { DailyPlan } from '../shared/daily-plan'

export interface DailyPlanField<Session extends string> {
  session: Session
  /** `上午考勤`. */
  title: string
  /** Times that one press sets. */
  usual?: readonly string[]
  preview: { label: string; open: () => Promise<Outcome> }
}

/** Lets people choose whether, when and on which days something comes up by itself. Needs settings-fields.css. */
export function dailyPlan<Session extends string>(
  form: SettingsForm<{ plans: Record<Session, DailyPlan> }>,
  { session, title, usual, preview }: DailyPlanField<Session>,
) {
  const { plans } = form.values
  const { enabled, time, days } = plans[session]
  const edit = (changes: Partial<DailyPlan>) => form.edit({ plans: { ...plans, [session]: { ...plans[session], ...changes } } })
  return html`
    <section class="daily-plan" aria-label=${title}>
      <label class="check switch">
        <b>${title}</b>
        <span>${enabled ? '已启用' : '未启用'}</span>
        <input type="checkbox" role="switch" .checked=${live(enabled)} @change=${() => edit({ enabled: !enabled })}>
      </label>
      <div>
        ${timeOfDay(time, (next) => edit({ time: next }), { label: title })}
        ${
          usual
            ? html`<div class="tabs ${enabled ? '' : 'off'}" role="group" aria-label="常用时间">
                ${usual.map((each) => html`<button aria-pressed=${each === time} @click=${() => edit({ time: each })}>${each}</button>`)}
              </div>`
            : nothing
        }
      </div>
      <div>
        ${weekdays(days, (next) => edit({ days: next }), { label: '执行星期', isOff: !enabled })}
        <button class="button soft" ?disabled=${form.busy} @click=${() => form.run(preview.open)}>${preview.label}</button>
      </div>
    </section>`
}
