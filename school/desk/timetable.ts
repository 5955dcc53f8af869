import { html } from 'lit-html'
import { WEEKDAYS } from '../../app/desktop/shared/china-time'
import { addTab, picker, school, week } from './kit'

addTab({
  group: '课堂',
  title: '课表',
  view({ id, timetable: { lessons, courses } }) {
    const subjects = [...new Set(courses.map(({ subject }) => subject))]
    return html`
      <p class="faint">点一节课换成别的科目，教室里的课表马上更新。</p>
      ${week(lessons, (day, period) => {
        const subject = courses.find((course) => course.day === day && course.period === period)?.subject ?? ''
        return picker(`${WEEKDAYS[day - 1]}${period}`, subject, subjects, (chosen) => school.timetable.change(day, period, chosen, id))
      })}
    `
  },
})
