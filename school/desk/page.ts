import { html, nothing, render } from 'lit-html'
import { chinaClock } from '../../app/desktop/shared/china-time'
import { element } from '../../app/page-kit/element'
import { icon } from '../../app/page-kit/icons'
import { feed } from './broadcasts'
import { change, choices, desk, GROUPS, hearClassroom, requests, tabs } from './kit'
import type { DeskClass, DeskState } from './state'

let state: DeskState | null = null
let connected = false
let classId = 0
let group: string = GROUPS[0]
/** The tab that each group was left at. */
const chosen = new Map<string, string>()

desk.draw = draw
draw()
const events = new EventSource('/desk/events')
events.onopen = () => {
  connected = true
  draw()
}
events.onerror = () => {
  connected = false
  draw()
}
events.onmessage = ({ data }) => {
  const news: DeskState = JSON.parse(data)
  state = news
  news.classes.forEach(hearClassroom)
  draw()
}

function draw() {
  if (!state) return render(html`<div class="empty">正在连接学校服务器…</div>`, element('desk'))
  const { school, teacher, classes } = state
  const own = classes.find(({ id }) => id === classId) ?? classes[0]
  if (!own) return
  render(
    html`
      <header>
        <span class="mark">${icon('broadcast')}</span>
        <h1>${school}<small>教师工作台</small></h1>
        <div class="tabs" role="group" aria-label="班级">
          ${classes.map(
            ({ id, name, online }) => html`
              <button
                aria-pressed=${id === own.id}
                @click=${change(() => {
                  classId = id
                })}
              >
                <i class=${online ? 'dot online' : 'dot'}></i>${name}
              </button>
            `,
          )}
        </div>
        <span class="teacher"><img class="avatar" src=${teacher.avatar} alt="" />${teacher.name}老师</span>
      </header>
      <main>
        <section class="card work">${work(own)}</section>
        <section class="back">${requests.map((view) => view(own))} ${classroom(own)} ${feed(own.broadcasts)}</section>
      </main>
    `,
    element('desk'),
  )
}

function work(own: DeskClass) {
  const groups = GROUPS.filter((name) => tabs.some((tab) => tab.group === name))
  const inGroup = tabs.filter((tab) => tab.group === group)
  const open = inGroup.find(({ title }) => title === chosen.get(group)) ?? inGroup[0]
  const named = (names: readonly string[]) => Object.fromEntries(names.map((name) => [name, name]))
  return html`
    <div class="tabs" role="group" aria-label="工作">
      ${choices(named(groups), group, (name) => {
        group = name
      })}
    </div>
    ${
      inGroup.length > 1
        ? html`<div class="titles" role="group" aria-label=${group}>
          ${choices(named(inGroup.map(({ title }) => title)), open?.title ?? '', (title) => chosen.set(group, title))}
        </div>`
        : nothing
    }
    ${desk.trouble ? html`<p class="notice danger" role="alert">${icon('warning')}${desk.trouble}</p>` : nothing}
    ${open?.view(own)}
  `
}

function classroom({ name, online, passPhrase }: DeskClass) {
  const [text, detail] = !connected
    ? ['学校服务器已断开', '正在重新连接…']
    : online
      ? [`${name}教室在线`, `${chinaClock(online.since)} 起连接 · 客户端 ${online.clientVersion || '版本未知'}`]
      : [`${name}教室未连接`, `在教室的登录页输入口令 ${passPhrase}，或用二维码登录。`]
  return html`
    <div class="card classroom">
      <span class=${connected && online ? 'sign' : 'sign off'}>${icon('monitor')}</span>
      <div class="grow"><b>${text}</b><p>${detail}</p></div>
    </div>
  `
}
