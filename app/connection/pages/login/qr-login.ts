import { html, render } from 'lit-html'
import { avatar } from '../../../page-kit/avatar'
import { listen, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import type { LoginClass, LoginTeacher, QrMode } from '../../shared/login'
import { type QrProgress, qrProgress } from './login-state'
import type { Preferences } from './preferences'

const modes: Record<QrMode, { name: string; invitation: string; tip: string }> = {
  wechat: { name: '微信扫码', invitation: '请使用微信扫描二维码登录', tip: '打开微信扫一扫' },
  app: { name: 'APP 扫码', invitation: '请使用Tavrel APP 扫描二维码', tip: 'APP → 教师常用工具 → 扫码登录PC' },
}
const failed = { text: '生成失败', button: '重新生成' }

export function createQrPanel(preferences: Preferences) {
  let mode: QrMode = 'wechat'
  let state: string | null = null
  let picture = ''
  let progress: QrProgress = { text: modes.wechat.invitation }
  let choice: { classes: LoginClass[]; teacher: LoginTeacher; submitting: boolean } | null = null
  let polling = 0

  const stopPolling = () => clearInterval(polling)

  function makeCode() {
    stopPolling()
    state = null
    picture = ''
    choice = null
    progress = { text: '正在生成二维码...' }
    draw()
    preferences.stage()
    tell('generate-qrcode', { mode })
  }

  function chooseMode(chosen: QrMode) {
    if (chosen === mode) return
    mode = chosen
    makeCode()
  }

  function show(shown: QrProgress) {
    progress = shown
    if (shown.ended) stopPolling()
    draw()
  }

  function chooseClass(classInfo: LoginClass) {
    if (!choice || choice.submitting) return
    choice.submitting = true
    progress = { text: '', ended: true }
    draw()
    preferences.send()
    tell('select-class', { classInfo, teacherInfo: choice.teacher })
  }

  listen('qrcode-generated', (code) => {
    if (!code.success) return show({ text: code.message || '生成二维码失败', tone: 'bad', ended: true, cover: failed })
    stopPolling()
    state = code.state
    picture = code.qrCodeUrl
    show({ text: modes[mode].invitation })
    polling = window.setInterval(() => tell('check-qrcode-status', code.state), 2000)
  })

  listen('qrcode-status', (status) => {
    console.log('[login] QR status:', status.status)
    // This is a late answer about a code that is no longer on the screen.
    if (state === null) return
    if (status.classes) choice = { classes: status.classes, teacher: status.teacherInfo, submitting: false }
    const shown = qrProgress(status)
    // Answers may overtake each other: a late one must not take back the end, and with it the way to a new code.
    if (shown && (shown.ended || !progress.ended)) show(shown)
  })

  function draw() {
    render(choice ? classList(choice) : code(), element('qr-panel'))
  }

  const code = () => html`
    <div class="scan">
      <div class="tabs">
        ${(['wechat', 'app'] as const).map(
          (name) => html`<button type="button" aria-pressed=${name === mode} @click=${() => chooseMode(name)}>${modes[name].name}</button>`,
        )}
      </div>
      <div class="code">
        ${
          picture
            ? html`<img src=${picture} alt="登录二维码" @error=${() => show({ ...progress, cover: failed })}>`
            : progress.cover
              ? null
              : html`<div class="waiting"><span class="spinner"></span>正在生成二维码...</div>`
        }
        ${
          progress.cover &&
          html`<div class="cover"><b>${progress.cover.text}</b><button type="button" class="button" @click=${makeCode}>${progress.cover.button}</button></div>`
        }
      </div>
      <div>
        <p class="status" role="status" data-tone=${progress.tone ?? 'normal'}>${progress.text}</p>
        <p class="faint">${modes[mode].tip}</p>
      </div>
    </div>`

  const classList = ({ classes, teacher, submitting }: NonNullable<typeof choice>) => html`
    <div class="choice">
      <div class="teacher">
        ${avatar(teacher.teacherName, /^https?:\/\//i.test(teacher.teacherAvatar) ? teacher.teacherAvatar : '')}
        <div><b>${teacher.teacherName || '老师'}</b><span class="faint">请选择要进入的班级</span></div>
      </div>
      <h2>请选择要登录的班级（${classes.length}）</h2>
      ${progress.tone === 'bad' ? html`<p class="status" role="alert" data-tone="bad">${progress.text}</p>` : null}
      <div class="classes scroll" role="group" aria-label="可登录班级" aria-busy=${submitting}>
        ${classes.map(
          (each) => html`
            <button type="button" ?disabled=${submitting} @click=${() => chooseClass(each)}>
              <b>${each.name || '未命名班级'}</b><span class="faint">${each.grade}</span>
            </button>`,
        )}
      </div>
    </div>`

  draw()

  return {
    makeCode,
    stopPolling,
    /** After a refused login another class may be chosen. */
    refuse(message: string) {
      if (!choice) return
      choice.submitting = false
      show({ text: message, tone: 'bad', ended: true })
    },
  }
}
