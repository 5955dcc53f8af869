import { html } from 'lit-html'
import { addTab, school, seatPlan } from './kit'

/** Whose new place is being chosen. */
let moving: { name: string; classId: number } | undefined

addTab({
  group: '班级',
  title: '座位',
  view(own) {
    const chosen = moving?.classId === own.id ? moving.name : ''
    const press = (name: string) => {
      moving = chosen ? undefined : { name, classId: own.id }
      if (chosen && chosen !== name) school.seats.change(chosen, name, own.id)
    }
    return html`
      <p class="faint">${chosen ? `再点一位同学，和${chosen}交换座位。` : '先后点两位同学，交换他们的座位。'}</p>
      ${seatPlan(own, (name, number) => ({ note: `${number} 号`, pressed: name === chosen }), press)}
    `
  },
})
