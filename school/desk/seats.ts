import { html } from 'lit-html'
import { addTab, change, school } from './kit'

/** Whose new place is being chosen. */
let moving: { name: string; classId: number } | undefined

addTab({
  group: '班级',
  title: '座位',
  view({ id, seats }) {
    const chosen = moving?.classId === id ? moving.name : ''
    const press = (name: string) => {
      moving = chosen ? undefined : { name, classId: id }
      if (chosen && chosen !== name) school.seats.change(chosen, name, id)
    }
    return html`
      <p class="faint">${chosen ? `再点一位同学，和${chosen}交换座位。` : '先后点两位同学，交换他们的座位。'}</p>
      <div class="podium">讲台</div>
      <div class="seats">
        ${seats.map(
          ({ name, number, row, col }) => html`
            <button
              style="grid-area: ${row} / ${col + (col > 2 ? 1 : 0) + (col > 6 ? 1 : 0)}"
              aria-pressed=${name === chosen}
              @click=${change(() => press(name))}
            >
              <b>${name}</b><small>${number} 号</small>
            </button>
          `,
        )}
      </div>
    `
  },
})
