import { html } from 'lit-html'
import { WEEKDAYS } from '../../app/desktop/shared/china-time'
import { icon } from '../../app/page-kit/icons'
import { addTab, picker, school, week } from './kit'

addTab({
  group: '课堂',
  title: '课表',
  view({ id, timetable: { lessons, courses, running } }) {
    const subjects = [...new Set(courses.map(({ subject }) => subject))]
    const rows = lessons.map(({ name, time }) => ({ name, note: time }))
    return html`
      <div class="row">
        <b class="grow">${running ? `正在上${running.name} ${running.subject}` : '现在没有上课'}</b>
        <button class="button soft" @click=${() => school.timetable.beginLesson(0, id)}>${icon('bell')}现在上课</button>
        <button class="button soft" ?disabled=${!running} @click=${() => school.timetable.endLesson(0, id)}>现在下课</button>
      </div>
      <p class="faint">今天后面的铃声跟着移动。点一节课换成别的科目，教室里的课表马上更新。</p>
      ${week(rows, (day, period) => {
        const subject = courses.find((course) => course.day === day && course.period === period)?.subject ?? ''
        return picker(`${WEEKDAYS[day - 1]}${period}`, subject, subjects, (chosen) => school.timetable.change(day, period, chosen, id))
      })}
    `
  },
})
