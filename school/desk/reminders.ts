import { html } from 'lit-html'
import { chinaClock } from '../../app/desktop/shared/china-time'
import { icon } from '../../app/page-kit/icons'
import { addTab, school } from './kit'
import type { DeskClass } from './state'

const KINDS = { scheduledBroadcasts: '定时广播', dailySafety: '每日安全', voiceReminders: '语音提醒' } as const
const DAYS = { '1-7': '每天', '1-5': '周一至周五' } as const

addTab({
  group: '消息',
  title: '定时提醒',
  view({ id: classId, reminders }) {
    const submit = (event: SubmitEvent) => {
      event.preventDefault()
      const form = event.target as HTMLFormElement
      const given = Object.fromEntries(new FormData(form)) as Record<'title' | 'content' | 'time' | 'weekdays', string>
      const kind = (form.elements.namedItem('kind') as HTMLSelectElement).value as keyof typeof KINDS
      void school.reminders.add({ ...given, kind }, classId)
      form.reset()
    }
    return html`
      <form @submit=${submit}>
        <input class="input" name="title" aria-label="标题" placeholder="提醒什么" required />
        <textarea class="input" name="content" rows="2" aria-label="内容" placeholder="显示并朗读的内容" required></textarea>
        <div class="row">
          ${select('kind', '种类', KINDS)} ${select('weekdays', '日子', DAYS)}
          <input class="input" type="time" name="time" aria-label="时间" required .defaultValue=${chinaClock(Date.now() + 120_000)} />
          <span class="grow"></span>
          <button class="button">添加提醒</button>
        </div>
      </form>
      <ul class="rows">
        ${reminders.map((reminder) => row(reminder, classId))}
      </ul>
    `
  },
})

const select = (name: string, label: string, options: Record<string, string>) => html`
  <select class="input" name=${name} aria-label=${label}>
    ${Object.entries(options).map(([value, text]) => html`<option value=${value}>${text}</option>`)}
  </select>
`

const row = ({ id, kind, title, content, time }: DeskClass['reminders'][number], classId: number) => html`
  <li>
    <div class="grow"><b>${time}　${title}</b><p>${content}</p></div>
    <span class="pill">${KINDS[kind]}</span>
    ${kind === 'scheduledBroadcasts' ? html`<button class="button quiet" @click=${() => school.reminders.sendCopy(id, classId)}>由学校发送</button>` : ''}
    <button class="button quiet icon-only" aria-label="删除“${title}”" @click=${() => school.reminders.remove(id, classId)}>${icon('trash')}</button>
  </li>
`
