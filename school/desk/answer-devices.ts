import { html } from 'lit-html'
import { fields, text } from '../../app/desktop/shared/read'
import { addTab, change, school } from './kit'

const KEYS = ['1', '2', '3', '4', 'OK', '*', '#']

let chosen = ''

addTab({
  group: '课堂',
  title: '答题器',
  view({ answerDevices: { devices, last } }) {
    const device = devices.find(({ id }) => id === chosen) ?? devices[0]
    const stateOf = ({ isBound, session }: (typeof devices)[number]) =>
      !isBound ? '等待教室连接' : session ? `第 ${text(fields(session).number)} 题` : '已连接'
    return html`
      <div class="row">
        ${[0, 5, 60].map((count) => html`<button class="button soft" @click=${() => school.answerDevices.switchOn(count)}>${count ? `打开 ${count} 台` : '全部关闭'}</button>`)}
        <button class="button" ?disabled=${!devices.some(({ session }) => session)} @click=${() => school.answerDevices.answerAll()}>全班作答</button>
      </div>
      <p class="faint">先在教室的“无线作答”里开启接收，再到“设备管理”里连接它们。${last}</p>
      <div class="row">
        ${KEYS.map((key) => html`<button class="button soft" ?disabled=${!device?.session} @click=${() => device && school.answerDevices.press(device.id, key)}>${key}</button>`)}
      </div>
      <div class="tabs">
        ${devices.map((one) => {
          const choose = change(() => {
            chosen = one.id
          })
          return html`<button aria-pressed=${one === device} @click=${choose}>${one.name || one.id.slice(-3)} ${stateOf(one)}</button>`
        })}
      </div>
    `
  },
})
