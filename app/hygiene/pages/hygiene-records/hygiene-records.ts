import { html, nothing, render } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { failure, type Outcome } from '../../../desktop/shared/outcome'
import { askConfirm } from '../../../page-kit/dialogs'
import { element } from '../../../page-kit/element'
import { icon } from '../../../page-kit/icons'
import { insteadOfContent } from '../../../page-kit/instead-of-content'
import { drawWindowHead } from '../../../page-kit/window-head'
import type { DutyParticipationRecord, HygieneRecordsBridge } from '../../shared/channels'
import { LABELS } from '../../shared/hygiene-confirmation-model'

declare const hygieneRecords: HygieneRecordsBridge

let records: DutyParticipationRecord[] | undefined
let chosen: DutyParticipationRecord | undefined
let absent = new Set<string>()
let note = ''
let isEdited = false
let busy = false
let status = { text: '', failed: false }

async function attempt<Data>(outcome: Promise<Outcome<Data>>): Promise<(Outcome<Data> & { success: true }) | undefined> {
  busy = true
  draw()
  const told = await outcome.catch((): Outcome<Data> => failure('操作失败，请重试'))
  busy = false
  if (!told.success) status = { text: told.message, failed: true }
  draw()
  return told.success ? told : undefined
}

async function load(): Promise<void> {
  if (busy || (isEdited && !(await askConfirm('有未保存的登记，是否刷新？', { yes: '刷新', no: '继续登记' })))) return
  const read = await attempt(hygieneRecords.read())
  if (!read) return
  records = read.records
  choose(undefined)
  const { remoteError } = read
  const shown = records.length ? `服务器记录暂不可用，显示可用本机记录：${remoteError}` : remoteError
  status = { text: remoteError && shown, failed: remoteError !== '' }
  draw()
}

function choose(record: DutyParticipationRecord | undefined): void {
  chosen = record
  absent = new Set(record?.students.filter(({ participation }) => participation === 'not_done').map(({ id }) => id))
  note = record?.students.find((student) => student.note)?.note ?? ''
  isEdited = false
  draw()
}

async function turnTo(record: DutyParticipationRecord): Promise<void> {
  if (busy || record === chosen) return
  if (isEdited && !(await askConfirm('有未保存的登记，是否放弃本次修改？', { yes: '放弃修改', no: '继续登记', danger: true }))) return
  choose(record)
}

async function save(): Promise<void> {
  if (busy || !chosen?.id) return
  const { id, local, participationVersion: version, students } = chosen
  const absentStudentIds = students.map((student) => student.id).filter((student) => absent.has(student))
  if (!(await attempt(hygieneRecords.save({ id, local, version, absentStudentIds, participationNote: note })))) return
  isEdited = false
  await load()
  if (!status.failed) status = { text: '值日登记已保存', failed: false }
  draw()
}

const edit = (change: () => void) => {
  change()
  isEdited = true
  draw()
}

const headingOf = ({ date, sessionType }: DutyParticipationRecord) => `${date} ${LABELS[sessionType]}`

function draw(): void {
  render(
    html`
      <header>
        <p>最近31天 · 早／午／晚分别登记</p>
        <p class="status" role="status" data-failed=${status.failed ? '' : nothing}>${records?.length ? status.text : ''}</p>
        <button class="button soft icon-only" title="刷新" aria-label="刷新" ?disabled=${busy} @click=${load}>${icon('refresh')}</button>
      </header>
      ${records?.length ? drawRecords(records) : html`<section class="card instead">${drawInstead()}</section>`}`,
    element('page'),
  )
}

function drawInstead() {
  if (busy) return html`<p class="empty"><span class="spinner"></span>正在读取…</p>`
  if (status.failed) return insteadOfContent('offline', status.text)
  return insteadOfContent('broom', '暂无值日确认记录；尚未确认不代表没有打扫。')
}

const drawRecords = (known: readonly DutyParticipationRecord[]) => html`
  <section class="card list scroll" aria-label="记录">${known.map(drawEntry)}</section>
  <section class="card record">${chosen ? drawRecord(chosen) : html`<div class="empty">${icon('broom')}<h2>请选择记录</h2></div>`}</section>`

function drawEntry(record: DutyParticipationRecord) {
  const missing = record.students.filter(({ participation }) => participation === 'not_done').length
  return html`<button aria-current=${record === chosen ? 'true' : nothing} @click=${() => turnTo(record)}>
    <b class="grow">${headingOf(record)}${record.pending ? ' · 待同步' : ''}</b>
    <span class=${missing ? 'pill warn' : 'pill faint'}>未参与 ${missing}人</span>
  </button>`
}

const drawRecord = (record: DutyParticipationRecord) => html`
  <h2>${headingOf(record)}${record.pending ? ' · 本机待同步' : ''}</h2>
  <p class="faint">勾选未参与打扫的学生，其他人记为已参与。旧记录未逐人登记时显示“未登记”。</p>
  <ul class="students scroll">
    ${record.students.map(
      ({ id, name, participation }) => html`<li><label class="check">
        <input type="checkbox" .checked=${live(absent.has(id))} ?disabled=${!record.id || busy}
          @change=${() => edit(() => absent.delete(id) || absent.add(id))}>
        ${name}${participation === 'unrecorded' ? '（未登记）' : ''}
      </label></li>`,
    )}
  </ul>
  <label class="field"><span>未参与备注</span>
    <textarea class="input" rows="3" maxlength="500" ?disabled=${!record.id || busy} .value=${live(note)}
      @input=${({ target }: Event) => edit(() => (note = (target as HTMLTextAreaElement).value))}></textarea></label>
  <div class="buttons"><button class="button" ?disabled=${busy || !record.id} @click=${save}>保存登记</button></div>`

window.addEventListener('beforeunload', (event) => {
  if (!isEdited) return
  event.preventDefault()
  event.returnValue = ''
  // The window stays open without saying why, so the page says it.
  status = { text: '有未保存的登记，保存后才能关闭', failed: true }
  draw()
})
drawWindowHead()
void load()
