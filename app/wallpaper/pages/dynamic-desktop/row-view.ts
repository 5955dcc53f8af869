import { html, nothing, render, type TemplateResult } from 'lit-html'
import { jointedName } from '../../../page-kit/jointed-name'
import { nameWidth } from '../../../page-kit/name-width'
import { writtenText } from '../../../page-kit/written-text'
import { renderDesktopQuestionText } from '../../../question-text/kit/question-text'
import type { ListId, Row } from '../../shared/module-rows'

/** A subject's place in this list gives its homework a colour, so that a class finds it at a glance. */
const SUBJECTS = ['语文', '数学', '英语', '物理', '化学', '生物', '政治', '历史', '地理']

export const showRow = (row: Row, module: ListId): HTMLElement => {
  const place = document.createDocumentFragment()
  render(row.isNothing ? html`<p class="nothing">${row.content}</p>` : (templates[module]?.(row) ?? plain(row, module)), place)
  const view = place.firstElementChild as HTMLElement
  const question = module === 'questions' && view.querySelector('.content')
  if (question) renderDesktopQuestionText(question, row.content)
  return view
}

/** A row is drawn once, however often it is measured and shown. */
let views = new WeakMap<Row, HTMLElement>()

export function viewOf(row: Row, module: ListId): HTMLElement {
  const view = views.get(row) ?? showRow(row, module)
  views.set(row, view)
  return view
}

/** Has all rows drawn anew, as when formulas can be drawn now. */
export function forgetViews(): void {
  views = new WeakMap()
}

const optional = (name: string, value: string | undefined) => (value ? html`<span class=${name}>${value}</span>` : nothing)

const templates: Partial<Record<ListId, (row: Row) => TemplateResult>> = {
  leaves: ({ title, group, students, content }) => html`
    <div class="row group" data-group=${group ?? ''}>
      <b class="side-title">${title || (group === 'leave' ? '请假' : '缺勤')}</b>
      <div class="names">${chips(students?.length ? students : content.split('、').map((name) => ({ name })))}</div>
    </div>`,
  missingHomework: ({ title, content, date, showDate }) => html`
    <div class="row group" data-dated=${showDate || nothing}>
      ${showDate ? html`<b class="heading">${dayOf(date)} ${title}</b>` : html`<b class="side-title">${title}</b>`}
      <div class="names">${chips(content.split('、').map((name) => ({ name })))}</div>
    </div>`,
  duty: ({ title, content }) =>
    html`<div class="row" style=${roomFor(content, title)}><b class="content">${named(content)}</b><span class="note">${title}</span></div>`,
  ranking,
  schoolRanking: ranking,
  courses: ({ title, content, state }) => html`
    <div class="row" data-state=${state || nothing}><span class="title">${title}</span>
      <b class="content" style="--length: ${nameWidth(content).toFixed(2)}">${subject(content)}</b></div>`,
  notices: ({ kind, title, publisher, time, timeLabel, content, note }) => {
    const from = kind === 'todo' ? '班级待办' : ['班级通知', '学校通知'].includes(title ?? '') ? publisher || title : title
    const clock = html`<time title=${timeLabel ?? nothing} aria-label=${timeLabel ? `${timeLabel} ${time}` : nothing}>${time}</time>`
    return html`
      <div class="row">
        <span class="kind" data-kind=${kind ?? 'notice'}>${kind === 'todo' ? '待办' : '通知'}</span>
        ${from || time ? html`<p class="meta">${optional('title', from)} ${time ? clock : nothing}</p>` : nothing}
        <p class="content">${writtenText(content)}</p>${optional('note', note)}
      </div>`
  },
}

function ranking({ rank, content, className, points }: Row) {
  return html`
    <div class="row" data-rank=${rank ?? nothing} style=${roomFor(content, `${points}分`, 1.5)}>
      <i>${rank}</i><b class="content">${named(content)}</b>${optional('note', className)}<span class="points">${points}分</span>
    </div>`
}

function plain({ title, content, note, source, image, choices }: Row, module: ListId): TemplateResult {
  if (choices)
    return html`<div class="row drawn">${choices.map((choice) => html`<span>${choice.key}</span><img src=${choice.image} alt="选项图片">`)}</div>`
  if (image && /^data:image\/(?:png|jpeg|webp);base64,/.test(image)) return html`<div class="row"><img src=${image} alt="题目配图"></div>`
  const subject = module === 'homework' ? `--subject: var(--subject-${Math.max(0, SUBJECTS.indexOf(title ?? ''))})` : nothing
  return html`
    <div class="row" style=${subject}>
      ${optional('title', title)}<span class="content">${writtenText(content)}</span>${optional('note', note)}${optional('source', source)}
    </div>`
}

/** A subject's name. A long one that needs two lines breaks in its middle. */
const subject = (name: string) => (/^[\u4e00-\u9fff]+$/.test(name) ? jointedName(name) : name)

/** A long name breaks at its joint. */
const named = (names: string) => names.split(/(?<=·)/).map((part, index) => (index ? html`<wbr>${part}` : part))

/** The width of the longest part that stays on one line. */
const longestPart = (names: string) => Math.max(...names.split(/(?<=[·、])/).map(nameWidth))

/** How wide a row must be so that no name in it is broken, in units of its font size: it gets smaller in a narrow card. */
function roomFor(names: string, note = '', rank = 0): string {
  return `--room: ${(rank + longestPart(names) + 0.5 + 0.81 * Math.min(5, nameWidth(note))).toFixed(2)}`
}

const chips = (people: readonly { name: string; duration?: string }[]) => people.map(chip)
export const chip = ({ name, duration }: { name: string; duration?: string }) =>
  html`<span class="name" style="--length: ${longestPart(name).toFixed(2)}">${named(name)}${duration ? html` <small>${duration}</small>` : nothing}</span>`

/** `09/01` */
export const dayOf = (date = '') => date.slice(5).replace('-', '/')
