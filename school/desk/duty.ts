import { html } from 'lit-html'
import { WEEKDAYS } from '../../app/desktop/shared/china-time'
import { addTab, picker, school, week } from './kit'

addTab({
  group: '班级',
  title: '值日',
  view({ id, duty, seats }) {
    const areas = [...new Set(duty.map(({ area }) => area))].map((name) => ({ name }))
    const names = seats.map(({ name }) => name)
    return html`
      <p class="faint">点一个名字换人值日，教室里的值日表马上更新。</p>
      ${week(areas, (day, area) => {
        const name = duty.find((post) => post.day === day && post.area === area)?.name ?? ''
        return picker(`${WEEKDAYS[day - 1]}${area}`, name, names, (chosen) => school.duty.change(day, area, chosen, id))
      })}
    `
  },
})
