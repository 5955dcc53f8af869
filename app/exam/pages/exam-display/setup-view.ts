import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { chinaClock } from '../../../desktop/shared/china-time'
import type { Outcome } from '../../../desktop/shared/outcome'
import { type Camera, type CameraState, cameraChoice, cameraPicture } from '../../../media/kit/camera'
import { chooseByKey } from '../../../page-kit/arrow-keys'
import { icon } from '../../../page-kit/icons'
import {
  type ExamPreset,
  type ExamSession,
  type ExamStage,
  type ExamTheme,
  presets,
  snapshot,
  stageNames,
  themes,
  timer,
} from '../../shared/exam-display-model'
import type { ExamCustomMode, ExamDisplayRecord, ExamDraft } from '../../shared/exam-record'
import { cameraStatus, isActive } from './exam-camera'
import { screenView } from './screen-view'

export interface Setup {
  record: ExamDisplayRecord
  className: string
  /** What the form would make now. */
  planned: Outcome<{ result: ExamSession }>
  feedback: string
  now: number
  camera: CameraState
}

export interface SetupActions {
  chooseStage(stage: ExamStage): void
  choosePreset(preset: ExamPreset): void
  loadMode(mode: ExamCustomMode): void
  deleteMode(mode: ExamCustomMode): void
  saveMode(): void
  edit(changes: Partial<ExamDraft>): void
  start(): void
  showPreview(): void
  showSession(): void
  endSession(): void
}

type TextKey = { [Key in keyof ExamDraft]: ExamDraft[Key] extends string ? Key : never }[keyof ExamDraft]
type SwitchKey = { [Key in keyof ExamDraft]: ExamDraft[Key] extends boolean ? Key : never }[keyof ExamDraft]
type Entry = { label: string; longest?: number; hint?: string; type?: 'text' | 'time'; numeric?: boolean }

const entriesOf = <Names extends object>(names: Names) => Object.entries(names) as [keyof Names & string, string][]

/** Where a teacher prepares an exam. */
export function setupView(setup: Setup, act: SetupActions, camera: Camera) {
  const { record, planned, feedback, now } = setup
  const { draft, session } = record
  const value = ({ target }: Event) => (target as HTMLInputElement).value
  const checked = ({ target }: Event) => (target as HTMLInputElement).checked

  const input = (key: TextKey, { label, longest = 60, hint = '', type = 'text', numeric }: Entry) => html`
    <input class="input" type=${type} aria-label=${label} maxlength=${longest} placeholder=${hint} autocomplete="off"
      inputmode=${numeric ? 'numeric' : 'text'} .value=${live(draft[key])} @input=${(event: Event) => act.edit({ [key]: value(event) })}>`
  const field = (key: TextKey, entry: Entry) => html`<label class="entry"><span>${entry.label}</span>${input(key, entry)}</label>`
  const tick = (key: SwitchKey, label: string, kind: 'check' | 'check switch', title = '') => html`
    <label class=${kind} title=${title}><input type="checkbox" role=${kind === 'check' ? nothing : 'switch'} .checked=${live(draft[key])}
      @change=${(event: Event) => act.edit({ [key]: checked(event) })}> ${label}</label>`
  const detail = (shown: SwitchKey, label: string, key: TextKey, entry: Entry) =>
    html`<div class="detail">${tick(shown, label, 'check')}${draft[shown] ? input(key, entry) : nothing}</div>`

  const state = session && snapshot(session, now)
  const isHeld = !!state && state.status !== 'ended'
  const banner = () => {
    if (!session || !state) return nothing
    const { status, remaining } = state
    const left = status === 'ended' ? '本场考试已结束' : `${status === 'waiting' ? '距离开考 ' : '剩余 '}${timer(remaining)}`
    return html`
      <div class="notice banner" role="status">
        <b class="one-line">${session.name} · ${session.subject}</b><span class="numbers">${left}</span>
        ${isHeld ? html`<button class="button soft" @click=${act.endSession}>结束本场考试</button>` : nothing}
        <button class="button" @click=${act.showSession}>${status === 'ended' ? '查看本场大屏' : '返回考试大屏'}</button>
        ${isHeld ? html`<p>${status === 'waiting' ? '从开考到考试结束' : '考试结束前'}不打扰本班：定时提醒、积分奖励和考勤、卫生确认都会等待。</p>` : nothing}
      </div>`
  }

  const stageTab = ([stage, label]: [ExamStage, string]) => {
    const isChosen = stage === record.stage
    return html`<button role="tab" aria-selected=${isChosen} tabindex=${isChosen ? 0 : -1} @click=${() => act.chooseStage(stage)}>${label}</button>`
  }
  const preset = (each: ExamPreset) => html`
    <button aria-pressed=${each.id === record.selected} title="${each.subject} · ${each.duration}分钟，可修改" @click=${() => act.choosePreset(each)}>
      <b>${each.subject}</b><small>${each.duration} 分钟</small></button>`
  const mode = (each: ExamCustomMode) => html`
    <li>
      <button class="grow one-line" aria-pressed=${each.id === record.selected} @click=${() => act.loadMode(each)}>
        ${each.name} · ${each.subject} · ${each.duration} 分钟</button>
      <button class="button quiet" aria-label="删除模式${each.name}" @click=${() => act.deleteMode(each)}>删除</button>
    </li>`
  const modes = () => {
    if (record.stage !== 'custom')
      return html`<div class="presets">${presets.filter(({ stage }) => stage === record.stage).map(preset)}</div>`
    if (record.customModes.length) return html`<ul class="list modes">${record.customModes.map(mode)}</ul>`
    return html`<p class="none">填写下方科目和时长，再点击“保存为自定义模式”。</p>`
  }

  const startModes = { now: '点击后立即开始', scheduled: '今天指定时间开始' }
  const summary = planned.success
    ? html`<span>${draft.startMode === 'now' ? '点击启动时开始计时' : `今天 ${chinaClock(planned.result.startAt)} 开考`}</span>
        <span>预计 ${chinaClock(planned.result.endAt)} 结束</span>`
    : html`<span class="wrong">${planned.message}</span>`

  const editor = () => html`
    <div class="editor scroll">
      <section class="card">
        <header>
          <h2 title="预设时长可修改，请以学校本次考试安排为准">考试模式</h2><p>九科预设 · 时长可修改</p>
          <div class="tabs" role="tablist" aria-label="学段" @keydown=${chooseByKey}>${entriesOf(stageNames).map(stageTab)}</div>
        </header>
        ${modes()}
      </section>
      <section class="card">
        <header>
          <h2>本场考试安排</h2><p class="times" role="status">${summary}</p>
          <button class="button soft" @click=${act.saveMode}>保存为自定义模式</button>
        </header>
        <div class="fields">
          ${field('name', { label: '考试名称' })}${field('subject', { label: '科目', longest: 30 })}
          ${field('room', { label: '班级 / 考场', longest: 80, hint: '例如：七年级（3）班' })}
          ${field('duration', { label: '考试时长（分钟）', longest: 5, numeric: true })}
          <div class="entry wide">
            <span id="start-mode">开始方式</span>
            <div class="tabs" role="radiogroup" aria-labelledby="start-mode" @keydown=${chooseByKey}>
              ${entriesOf(startModes).map(
                ([
                  each,
                  label,
                ]) => html`<button role="radio" aria-checked=${each === draft.startMode} tabindex=${each === draft.startMode ? 0 : -1}
                  @click=${() => act.edit({ startMode: each })}>${label}</button>`,
              )}
            </div>
            ${draft.startMode === 'scheduled' ? input('startTime', { label: '开考时间', type: 'time' }) : nothing}
          </div>
        </div>
      </section>
      <section class="card">
        <header>
          <h2 title="填写值会保留；准考证号只填所有考生相同的开头部分">考试信息</h2><p>勾选后显示 · 填写内容自动保留</p>
        </header>
        <div class="details-form">
          ${detail('showRoomNumber', '第几试室', 'roomNumber', { label: '试室编号', longest: 6, hint: '例如：03' })}
          ${detail('showPaperPages', '试卷页数', 'paperPages', { label: '试卷页数', longest: 4, hint: '例如：4', numeric: true })}
          ${detail('showAnswerCardPages', '答题卡页数', 'answerCardPages', { label: '答题卡页数', longest: 4, hint: '例如：2', numeric: true })}
          ${detail('showCandidatePrefix', '准考证号共用前缀', 'candidatePrefix', { label: '准考证号共用前缀', hint: '填写前面相同的部分，例如0012026' })}
        </div>
      </section>
    </div>`

  const cameraPanel = () => html`
    <section class="card viewer">
      <header>
        <h2>摄像头预览</h2><p>开启后可随考试大屏显示，随时关闭</p>
        <button class="button soft" @click=${() => camera.stop()}>返回考试设置</button>
      </header>
      <div class="picture">${cameraPicture(setup.camera, camera.stop)}</div>
      <p>右侧核对本场考试信息；可从设备列表切换电脑摄像头或视频展台。</p>
    </section>`

  const theme = ([each, label]: [ExamTheme, string]) => html`
    <button data-theme=${each} aria-pressed=${each === draft.theme} @click=${() => act.edit({ theme: each })}>
      ${label}${each === 'blackboard' ? '（默认）' : ''}</button>`
  const miniature = planned.success
    ? screenView({
        exam: planned.result,
        state: { status: 'running', remaining: planned.result.duration * 60, progress: 0, warning: '' },
        clock: chinaClock(now),
        isPreview: true,
      })
    : html`<p class="none">${icon('timer')}填好左侧内容，就能看到大屏</p>`

  return html`
    <div class="setup">
      <p class="own-heading">${setup.className || '本机考试'}</p>
      ${banner()}
      ${isActive(setup.camera) ? cameraPanel() : editor()}
      <aside class="card">
        <header><h2>大屏预览</h2><p>${session ? '' : '选择科目、时间后启动考试'}</p><button class="button soft" ?disabled=${!planned.success} @click=${act.showPreview}>${icon('fullscreen')}全屏预览</button></header>
        <div class="miniature" inert>${miniature}</div>
        <fieldset class="themes" aria-label="考试背景">${entriesOf(themes).map(theme)}</fieldset>
        <div class="switches">
          ${tick('showClock', '当前时间', 'check switch')}${tick('showProgress', '考试进度', 'check switch')}
          ${tick('reminders', '15/5分钟提醒', 'check switch', '剩余15分钟、5分钟时显示视觉提醒')}
          <label class="check switch"><input type="checkbox" role="switch" .checked=${live(isActive(setup.camera))} @change=${camera.toggle}> 摄像头预览</label>
        </div>
        <div class="camera-line">
          <span class="one-line" title=${cameraStatus(setup.camera)}>${cameraStatus(setup.camera)}</span>
          ${isActive(setup.camera) ? cameraChoice(setup.camera, camera.select, '优先电脑内置 / 系统默认') : nothing}
        </div>
        ${feedback ? html`<p class="notice warn" role="alert">${feedback}</p>` : nothing}
        <div class="start">
          <button class=${isHeld ? 'button soft' : 'button'} @click=${act.start}>${icon('play')}启动考试大屏</button>
          <p>Esc 返回设置，计时继续 · 已开启的摄像头可在大屏中显示</p>
        </div>
      </aside>
    </div>`
}
