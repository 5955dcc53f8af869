import { html, nothing, render } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { chinaClock, chinaDateTime, chinaWeekday, WEEKDAYS } from '../../app/desktop/shared/china-time'
import { element } from '../../app/page-kit/element'
import { icon } from '../../app/page-kit/icons'
import { type KindName, kinds, messagesOf, newDraft } from './messages'
import type { DeskActions, DeskClass, DeskState, SentMessage } from './state'

const VIEWS = { compose: '发消息', timetable: '课表', seats: '座位', duty: '值日' }
const PLACES = { banner: '横幅', popup: '弹窗', fullscreen: '全屏' }
const DURATIONS = { 30: '30 秒', 120: '2 分钟', 300: '5 分钟' }
const SCHOOL_DAYS = WEEKDAYS.slice(0, 5)

let state: DeskState | null = null
let connected = false
let classId = 0
let view: keyof typeof VIEWS = 'compose'
let kind: KindName = 'text'
let draft = newDraft(kind)
/** The pupil whose new place is being chosen. */
let moving = ''
let trouble = ''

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
  state = JSON.parse(data)
  draw()
}

async function act<Name extends keyof DeskActions>(name: Name, said: DeskActions[Name]) {
  try {
    const reply = await fetch(`/desk/${name}`, { method: 'POST', body: JSON.stringify(said) })
    trouble = reply.ok ? '' : (await reply.json()).message
  } catch {
    trouble = '学校服务器没有应答，请稍后再试'
  }
  draw()
}

function change(run: () => void) {
  return () => {
    run()
    draw()
  }
}

function draw() {
  if (!state) return render(html`<div class="empty">正在连接学校服务器…</div>`, element('desk'))
  const { school, teacher, classes } = state
  const own = classes.find(({ id }) => id === classId) ?? classes[0]
  if (!own) return
  classId = own.id
  render(
    html`
      <header>
        <span class="mark">${icon('broadcast')}</span>
        <h1>${school}<small>教师工作台</small></h1>
        <div class="tabs" role="group" aria-label="班级">
          ${classes.map(
            ({ id, name, online }) => html`
              <button aria-pressed=${id === own.id} @click=${change(() => choose(id))}>
                <i class=${online ? 'dot online' : 'dot'}></i>${name}
              </button>
            `,
          )}
        </div>
        <span class="teacher"><img class="avatar" src=${teacher.avatar} alt="" />${teacher.name}老师</span>
      </header>
      <main>
        <section class="card work">
          <div class="tabs" role="group" aria-label="工作">
            ${choices(VIEWS, view, (chosen) => {
              view = chosen
            })}
          </div>
          ${trouble ? html`<p class="notice danger" role="alert">${icon('warning')}${trouble}</p>` : nothing}
          ${{ compose, timetable, seats, duty }[view](own)}
        </section>
        <section class="back">${requests(state)} ${classroom(own)} ${feed(state.sent.filter((sent) => sent.classId === String(own.id)))}</section>
      </main>
    `,
    element('desk'),
  )
}

function choose(id: number) {
  classId = id
  moving = ''
}

const choices = <Name extends string | number>(names: Record<Name, string>, chosen: Name, pick: (name: Name) => void) =>
  Object.entries<string>(names).map(
    ([name, label]) =>
      html`<button type="button" aria-pressed=${name === String(chosen)} @click=${change(() => pick(name as Name))}>${label}</button>`,
  )

function compose({ name, online }: DeskClass) {
  const { hint, files, several, wholeScreen, title } = kinds[kind]
  const pickFile = (fileName: string) => {
    const others = draft.files.filter((other) => other !== fileName)
    if (!several) draft.files = [fileName]
    else draft.files = others.length === draft.files.length ? [...others, fileName] : others
  }
  const send = (event: Event) => {
    event.preventDefault()
    act('send', { classId, messages: messagesOf(kind, draft) })
  }
  return html`
    <form @submit=${send}>
      <div class="kinds" role="group" aria-label="消息类型">
        ${Object.entries(kinds).map(
          ([key, { label, icon: shape }]) => html`
            <button
              type="button"
              aria-pressed=${key === kind}
              @click=${change(() => {
                kind = key as KindName
                draft = newDraft(kind)
              })}
            >
              ${icon(shape)}${label}
            </button>
          `,
        )}
      </div>
      ${
        files
          ? html`<div class="files">
            ${files.map(
              ({ fileName, mediaUrl, fileType }) => html`
                <button type="button" aria-pressed=${draft.files.includes(fileName)} @click=${change(() => pickFile(fileName))}>
                  ${fileType.startsWith('image') ? html`<img src=${mediaUrl} alt="" />` : icon(fileType.startsWith('audio') ? 'speaker' : 'paper')}
                  <span class="one-line">${fileName}</span>
                </button>
              `,
            )}
          </div>`
          : nothing
      }
      ${
        title === undefined
          ? nothing
          : html`<input class="input" aria-label="标题" placeholder="标题" .value=${draft.title} @input=${(event: InputEvent) => {
              draft.title = (event.target as HTMLInputElement).value
            }} />`
      }
      <textarea
        class="input"
        rows=${files ? 2 : 4}
        aria-label=${hint}
        placeholder=${hint}
        ?required=${!files}
        .value=${draft.content}
        @input=${(event: InputEvent) => {
          draft.content = (event.target as HTMLTextAreaElement).value
        }}
      ></textarea>
      <div class="options">
        ${
          wholeScreen
            ? nothing
            : html`<div class="field"><span>显示方式</span><div class="tabs">${choices(
                PLACES,
                draft.displayMode as keyof typeof PLACES,
                (chosen) => {
                  draft.displayMode = chosen
                },
              )}</div></div>`
        }
        <div class="field"><span>显示时长</span><div class="tabs">${choices(
          DURATIONS,
          draft.popupDuration as keyof typeof DURATIONS,
          (chosen) => {
            draft.popupDuration = Number(chosen)
          },
        )}</div></div>
        <div class="switches">${toggle('enableTTS', '朗读')} ${wholeScreen ? nothing : toggle('needsConfirmation', '请班级反馈')}</div>
      </div>
      <button class="button wide" ?disabled=${!!files && !draft.files.length}>${icon('send')}发送到${name}</button>
      ${online ? nothing : html`<p class="faint">教室还没有连接，消息会在它连接后送达，一小时内有效。</p>`}
    </form>
  `
}

const toggle = (name: 'enableTTS' | 'needsConfirmation', label: string) => html`
  <label class="check switch">
    <input
      type="checkbox"
      .checked=${draft[name]}
      @change=${change(() => {
        draft[name] = !draft[name]
      })}
    />
    <span>${label}</span>
  </label>
`

function timetable({ lessons, courses }: DeskClass) {
  const subjects = [...new Set(courses.map(({ subject }) => subject))]
  return html`
    <p class="faint">点一节课换成别的科目，教室里的课表马上更新。</p>
    ${week(lessons, (day, period) => {
      const subject = courses.find((course) => course.day === day && course.period === period)?.subject ?? ''
      return picker(`${WEEKDAYS[day - 1]}${period}`, subject, subjects, (chosen) =>
        act('timetable', { classId, day, period, subject: chosen }),
      )
    })}
  `
}

function duty({ duty, seats }: DeskClass) {
  const areas = [...new Set(duty.map(({ area }) => area))]
  const names = seats.map(({ name }) => name)
  return html`
    <p class="faint">点一个名字换人值日，教室里的值日表马上更新。</p>
    ${week(areas, (day, area) => {
      const name = duty.find((post) => post.day === day && post.area === area)?.name ?? ''
      return picker(`${WEEKDAYS[day - 1]}${area}`, name, names, (chosen) => act('duty', { classId, day, area, name: chosen }))
    })}
  `
}

function week(rows: string[], cell: (day: number, row: string) => unknown) {
  const today = chinaWeekday(Date.now())
  return html`
    <table>
      <thead>
        <tr><th></th>${SCHOOL_DAYS.map((label, index) => html`<th class=${index + 1 === today ? 'today' : ''}>${label}</th>`)}</tr>
      </thead>
      <tbody>
        ${rows.map((row) => html`<tr><th>${row}</th>${SCHOOL_DAYS.map((_, index) => html`<td class=${index + 1 === today ? 'today' : ''}>${cell(index + 1, row)}</td>`)}</tr>`)}
      </tbody>
    </table>
  `
}

const picker = (label: string, value: string, options: string[], pick: (chosen: string) => void) => html`
  <select aria-label=${label} @change=${(event: Event) => pick((event.target as HTMLSelectElement).value)}>
    ${options.map((option) => html`<option .selected=${live(option === value)}>${option}</option>`)}
  </select>
`

function seats({ seats }: DeskClass) {
  const press = (name: string) => {
    if (!moving) moving = name
    else {
      if (moving !== name) act('seats', { classId, first: moving, second: name })
      moving = ''
    }
  }
  return html`
    <p class="faint">${moving ? `再点一位同学，和${moving}交换座位。` : '先后点两位同学，交换他们的座位。'}</p>
    <div class="podium">讲台</div>
    <div class="seats">
      ${seats.map(
        ({ name, number, row, col }) => html`
          <button style="grid-area: ${row} / ${col + (col > 2 ? 1 : 0) + (col > 6 ? 1 : 0)}" aria-pressed=${name === moving} @click=${change(() => press(name))}>
            <b>${name}</b><small>${number} 号</small>
          </button>
        `,
      )}
    </div>
  `
}

function requests({ scan, exits }: DeskState) {
  return html`
    ${
      scan
        ? html`<div class="card request">
          <span class="sign">${icon('qr')}</span>
          <div class="grow"><b>${scan === 'scanned' ? '已扫码，等您确认' : '教室屏幕上有一个登录二维码'}</b><p>代替手机扫码，再由教室选择班级。</p></div>
          <button class="button quiet" @click=${() => act('scan', { status: 'cancelled' })}>取消</button>
          <button class="button" @click=${() => act('scan', { status: 'success' })}>确认登录</button>
        </div>`
        : nothing
    }
    ${exits.map(
      ({ id, kind, code }) => html`<div class="card request">
        <span class="sign">${icon('logout')}</span>
        <div class="grow"><b>${kind === 'quit_app' ? '教室申请退出程序' : '教室申请退出登录'}</b><p>也可以告诉班级退出码 ${code}。</p></div>
        <button class="button quiet" @click=${() => act('exit', { id, decision: 'rejected' })}>拒绝</button>
        <button class="button" @click=${() => act('exit', { id, decision: 'approved' })}>同意</button>
      </div>`,
    )}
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

const feed = (sent: SentMessage[]) =>
  sent.length
    ? html`<ol class="feed scroll">${sent.map(entry)}</ol>`
    : html`<div class="empty">${icon('send')}<b>还没有发送消息</b>发出后，这里会显示教室是否收到、同学们怎么回答。</div>`

function entry({ at, kind, title, content, asksAnswer, outcome, answers }: SentMessage) {
  const [tone, text] = !outcome
    ? ['faint', '等待教室']
    : outcome.status === 'received'
      ? ['', `已送达 ${clock(outcome.at)}`]
      : ['danger', '没有显示']
  return html`
    <li class="card">
      <div class="line">
        <span class="faint">${kind} · ${clock(at)}</span>
        <span class="grow"></span>
        ${asksAnswer && !answers.length ? html`<span class="pill warn">等待反馈</span>` : nothing}
        <span class="pill ${tone}">${text}</span>
      </div>
      ${title ? html`<b>${title}</b>` : nothing}
      ${content ? html`<p class="text">${content}</p>` : nothing}
      ${outcome?.errorMessage ? html`<p class="reason">${outcome.errorMessage}</p>` : nothing}
      ${answers.map((answer) => html`<p class="answer"><span>${answer.text}</span><time>${clock(answer.at)}</time></p>`)}
    </li>
  `
}

/** With seconds: people watch how fast it goes. */
const clock = (at: number) => chinaDateTime(at).slice(11)
