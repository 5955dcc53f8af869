import { html, nothing, render } from 'lit-html'
import { classToolData } from '../../../class-data/kit/class-tool-data'
import type { TermStart } from '../../../class-data/shared/academic-week'
import { lessonState } from '../../../class-data/shared/lessons'
import { calledAmong, readPupils } from '../../../class-data/shared/pupils'
import { followOwnClass } from '../../../connection/kit/own-class'
import type { Messages } from '../../../desktop/shared/channels'
import { chinaClock, chinaDate, chinaWeekday, WEEKDAYS } from '../../../desktop/shared/china-time'
import type { ClassDataModule } from '../../../desktop/shared/class-data-modules'
import { ask, follow, listen, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { everyMinute } from '../../../page-kit/every-minute'
import { type IconName, icon } from '../../../page-kit/icons'
import { nameWidth } from '../../../page-kit/name-width'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { floatPanel } from '../../kit/floating-panel'
import { type CourseCardView, cardLessons, type DutyReminder, dueReminder, dutyOfDay, viewByItself } from '../../shared/course-card'

/** How long the card stays as somebody set it, whatever the bells say. */
const PAUSE_MS = 120_000
/** How wide the next lesson may be to stand between its heading and its time on the folded card, in units of its font size. */
const WIDEST_BESIDE_TIME = 3.2
const MODULES = ['courses', 'periods', 'weeklyDuty', 'dutyDisplayConfig', 'students'] as const satisfies readonly ClassDataModule[]

const card = element('card')
const known: Partial<Record<ClassDataModule, unknown>> = {}
let classId = ''
let newest = 0
let view: CourseCardView = 'collapsed'
let tab: 'lessons' | 'duty' = 'lessons'
let autoExpand = true
let term: TermStart | undefined
// These two go by the time that passes: a clock that is set back must not hold a view for hours.
let pausedUntil = 0
let reminder: (DutyReminder & { until: number }) | undefined
let reminded = ''
let ticking: ReturnType<typeof setInterval> | undefined
/** The lesson that the list was scrolled to, and how high the list was. */
let shownLesson = ''

draw()
floatPanel(card)
followOwnClass((own) => {
  if (own.classId !== classId) for (const module of MODULES) delete known[module]
  classId = own.classId
  void readAll()
})
classToolData.subscribe(({ keys }) => {
  if (MODULES.some((module) => keys.includes(module))) return readAll()
})
follow(ask('get-welcome-quote-settings'), 'welcome-quote-settings-updated', (settings) => {
  autoExpand = settings.courseDisplayAutoExpand
  term = settings.dynamicDesktop
  // The schedule that unfolded by itself folds by itself.
  if (!autoExpand && view === 'schedule' && !lessonState(lessons(), Date.now()).current) show('collapsed')
  else draw()
})
listen('class-day-changed', () => void readAll())
everyMinute(passTime)
window.addEventListener('resize', showLesson)

/** Reads everything that the card shows. What cannot be read now stays as it was. */
async function readAll(): Promise<void> {
  if (!classId) return draw()
  const ticket = ++newest
  // The class list only tells pupils of one name apart: nobody waits for it.
  const read = (module: ClassDataModule) => classToolData.read(module, { classId, localOnly: module === 'students' })
  const answers = await Promise.allSettled(MODULES.map(read))
  if (ticket !== newest) return
  for (const [index, answer] of answers.entries()) {
    const module = MODULES[index] as ClassDataModule
    if (answer.status === 'fulfilled' && answer.value.success) known[module] = answer.value.data
  }
  passTime()
}

/** Turns the card as the bells want it, or reminds the class of its duty. */
function passTime(): void {
  const now = Date.now()
  const due = classId ? dueReminder(known.dutyDisplayConfig, now) : undefined
  const isNew = due && reminded !== (reminded = `${chinaDate(now)} ${due.reading}`)
  const turned = performance.now() < pausedUntil ? undefined : viewByItself(lessons(), now, autoExpand)
  if (isNew && duty().length) remind(due)
  else if (turned && turned !== view) show(turned)
  else draw()
}

function remind(due: DutyReminder): void {
  show('duty')
  reminder = { ...due, until: performance.now() + due.seconds * 1000 }
  ticking = setInterval(() => {
    if (reminder && performance.now() >= reminder.until) show(autoExpand ? 'schedule' : 'collapsed')
    else draw()
  }, 1000)
  draw()
}

function show(next: CourseCardView): void {
  clearInterval(ticking)
  reminder = undefined
  view = next
  // A press that was meant for the view before would hit something of this one.
  takeNoPress()
  draw()
}

/** Turns to a view that somebody has chosen, and keeps it for a while whatever the bells say. */
function turnTo(next: CourseCardView) {
  return () => {
    pausedUntil = performance.now() + PAUSE_MS
    show(next)
  }
}

function lessons() {
  return cardLessons({ courses: known.courses, periods: known.periods, term }, Date.now())
}

function duty() {
  return dutyOfDay({ data: known.weeklyDuty }, calledAmong(readPupils(known.students)), Date.now())
}

// Drawing

function draw(): void {
  card.dataset.view = view
  render({ collapsed: drawCollapsed, schedule: drawSchedule, function: drawFunctions, duty: drawDuty }[view](), card)
  showLesson()
}

/** Brings the lesson of now, or the next one, into the middle of a list that has too little room for the whole day. */
function showLesson(): void {
  const lesson = card.querySelector<HTMLElement>('.lessons :is(.on, .soon)')
  const list = lesson?.parentElement
  const at = list ? `${lesson.textContent} ${list.clientHeight}` : ''
  // Somebody who looks at another part of the day is left there.
  if (at !== shownLesson && list) list.scrollTop = lesson.offsetTop - list.offsetTop - (list.clientHeight - lesson.clientHeight) / 2
  shownLesson = at
}

/** Courses that take turns by the week stand below each other. */
function turnsOf(subject: string): string[] {
  return subject.split(' / ')
}

/** Lets the longest of these subjects have one line. */
function widthOf(subjects: readonly string[]): string {
  return `--width: ${Math.max(...subjects.map(nameWidth))}`
}

function drawCollapsed() {
  const rows = lessons()
  const { current, next } = lessonState(rows, Date.now())
  const isFree = known.courses && !rows.length
  const now = turnsOf(current?.subject ?? (isFree ? '暂无课程' : '课间'))
  const later = turnsOf(next?.subject ?? '无')
  return html`
    <p class=${current ? 'now on' : 'now'}>
      ${current ? html`<small>上课中：</small>` : nothing}<b style=${widthOf(now)}>${now.join('\n')}</b>
    </p>
    <p class=${later.length > 1 || nameWidth(later[0] ?? '') > WIDEST_BESIDE_TIME ? 'next below' : 'next'}>
      <small>下节课</small><b style=${widthOf(later)}>${later.join('\n')}</b>${next && html`<time>${next.start}</time>`}
    </p>
    ${footer(html`<button class="button soft" @click=${turnTo('schedule')}>课程 | 功能</button>`)}`
}

function drawSchedule() {
  const isDuty = tab === 'duty'
  return html`
    ${heading(isDuty ? '今日值日' : '今日课程')}
    ${isDuty ? dutyList() : [lessonList(), blackboard()]}
    <div class="tabs">
      <button aria-pressed=${!isDuty} @click=${choose('lessons')}>课程表</button>
      <button aria-pressed=${isDuty} @click=${choose('duty')}>值日生</button>
    </div>
    ${footer(html`
      <button class="button soft" @click=${() => tell('open-seat-random-call')}>随机点名</button>
      <button class="button soft" @click=${turnTo('function')}>功能</button>
      ${foldButton()}`)}`
}

const choose = (chosen: typeof tab) => () => {
  tab = chosen
  draw()
}

const heading = (title: string) =>
  html`<header><h1>${title}</h1><span>${WEEKDAYS[chinaWeekday(Date.now()) - 1]?.replace('周', '星期')}</span></header>`

function lessonList() {
  const rows = lessons()
  if (!rows.length) return html`<p class="nothing">暂无课程</p>`
  const { current, next } = lessonState(rows, Date.now())
  const stateOf = (row: (typeof rows)[number]) => {
    if (row === current) return 'on'
    if (row.end && chinaClock(Date.now()) >= row.end) return 'over'
    return row === next && !current ? 'soon' : ''
  }
  return html`<ol class="lessons scroll">
    ${rows.map((row, index) => {
      const state = stateOf(row)
      return html`<li class=${state} aria-current=${state === 'on' ? 'time' : nothing}><i>${index + 1}.</i><b style=${widthOf(turnsOf(row.subject))}>${turnsOf(row.subject).join('\n')}</b><time>${row.start}</time></li>`
    })}
  </ol>`
}

function blackboard() {
  const names = duty().filter(({ area }) => area.includes('擦黑板'))
  return names.length
    ? html`<p class="blackboard"><small>黑板</small><span>${names.map(({ student }) => html`<b>${student}</b> `)}</span></p>`
    : null
}

function dutyList() {
  const rows = duty()
  if (!rows.length) return html`<p class="nothing">今日暂无值日生</p>`
  return html`<ol class="duty scroll">${rows.map(({ student, area }, index) => html`<li><i>${index + 1}.</i><b>${student}</b><span>${area}</span></li>`)}</ol>`
}

const TOOLS: [IconName, string, keyof Messages][] = [
  ['attendance', '考勤', 'open-attendance'],
  ['book', '作业(含扫码)', 'open-homework'],
  ['warning', '违纪', 'open-violations'],
  ['star', '积分', 'open-points'],
  ['seats', '座位', 'open-seat-display'],
  ['message', '联系老师', 'open-contact-teacher'],
  ['sparkle', 'AI解题', 'open-ai-solver'],
  ['home', '主窗口', 'show-main-window'],
]

function drawFunctions() {
  const ending = (name: IconName, label: string, run: () => void) =>
    html`<button class="button quiet" @click=${run}>${icon(name)}${label}</button>`
  return html`
    <time class="clock">${chinaClock(Date.now())}</time>
    <div class="tools">
      ${TOOLS.map(([name, label, message]) => html`<button @click=${() => desktopTell(message)}>${icon(name)}${label}</button>`)}
    </div>
    <div class="endings">
      ${ending('close', '关闭悬浮', () => confirmed('确定要关闭课程悬浮窗口吗？', '您可以从主窗口的“最小化”或托盘菜单重新打开。', 'close-course-display'))}
      ${ending('logout', '退出账号', () => confirmed('确定要退出当前账号吗？', '退出后将返回登录页面，不会关闭程序。', 'logout-account'))}
      ${ending('power', '退出程序', () => confirmed('确定要退出Tavrel程序吗？', '退出后将完全关闭应用程序。', 'quit-app'))}
    </div>
    <div class="tabs">
      <button @click=${turnTo('schedule')}>课程表</button>
      <button @click=${turnTo('duty')}>值日生</button>
    </div>
    ${footer(foldButton())}`
}

/** Sends one of the messages that carry no data. */
const desktopTell = tell as (message: keyof Messages) => void

async function confirmed(message: string, detail: string, then: keyof Messages): Promise<void> {
  if (await ask('show-app-confirm-dialog', { title: 'Tavrel', message, detail })) desktopTell(then)
}

function drawDuty() {
  const seconds = reminder && Math.max(0, Math.ceil((reminder.until - performance.now()) / 1000))
  return html`
    ${heading('今日值日同学')}
    ${reminder && html`<p class="reading">${reminder.reading === 'morning' ? '早读' : '午读'}时间：<time>${reminder.time}</time></p>`}
    ${dutyList()}
    <time class="clock">${chinaClock(Date.now())}</time>
    ${reminder && html`<p class="countdown">${seconds}秒后显示课程表</p>`}
    ${footer(html`<button class="button soft" @click=${turnTo('schedule')}>课程</button>${foldButton()}`)}`
}

const foldButton = () => html`<button class="button soft" @click=${turnTo('collapsed')}>收起</button>`

function footer(buttons: unknown) {
  return html`<footer>
  ${buttons}
  <button class="window-button" title="关闭课程表" aria-label="关闭课程表" @click=${() => tell('close-course-display')}>${icon('close')}</button>
</footer>`
}
