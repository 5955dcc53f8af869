import { html, nothing } from 'lit-html'
import type { StartupPreferences } from '../../../desktop/shared/startup-preferences'
import { ask, listen } from '../../../page-kit/channels'
import { statusLines, toggle } from '../../../settings/kit/settings-fields'
import type { SaveOutcome, SettingsForm, SettingsPanel } from '../../../settings/kit/settings-panel'
import type { StartupChange, StartupCheckStatus } from '../../shared/channels'
import { changeText, checkedAtLine, startupLines } from '../../shared/startup-texts'

type Form = SettingsForm<StartupPreferences>

const ALL: StartupPreferences = { forceStartup: true, autoLogin: true, startMinimized: true }

/** What the last look at this PC found. */
let found: StartupCheckStatus | undefined

async function check(): Promise<StartupPreferences> {
  found = await ask('desktop-startup-check')
  return found.preferences
}

function told(change: StartupChange, done: string): SaveOutcome<StartupPreferences> {
  found = change.status ?? found
  if (!change.success) return change
  return { success: true, ...changeText(done, change.status), stored: change.status.preferences }
}

const checkNow = (form: Form) =>
  form.run(async () => {
    await check()
    return { success: true, message: '检查完成。' }
  })

const repair = (form: Form) => form.run(async () => told(await ask('desktop-startup-repair'), '已按保存的配置处理启动设置。'))

function enableAll(form: Form) {
  form.edit(ALL)
  return form.save()
}

export default {
  id: 'startupLoginTab',
  tabs: ['general/startup'],
  note: '适合固定教室电脑，按原班级恢复；检查和诊断记录只保存在本机。',
  load: check,
  // The same choice stands in another tab.
  follow: (take) =>
    void listen('welcome-quote-settings-updated', ({ mainWindowManualExpandOnly }) => take({ startMinimized: mainWindowManualExpandOnly })),
  save: async (edited, form) => told(await ask('desktop-startup-save', { ...form.stored, ...edited }), '已保存，下次启动生效。'),
  saveLabel: () => '保存设置',
  draw: (form) => html`
    ${toggle(form, 'forceStartup', {
      id: 'startupForceEnabled',
      label: '强制开机自动启动',
      help: '登录 Windows 并进入桌面后自动启动；打开客户端时检查修复。关闭只移除增强任务，保留普通自启动。',
      disabled: !found?.supported,
    })}
    ${toggle(form, 'autoLogin', {
      id: 'startupAutoLogin',
      label: '自动登录原班级',
      help: '使用已保存的原班级资料。首次使用或资料失效时，仍需老师登录。',
    })}
    ${toggle(form, 'startMinimized', {
      id: 'startupMinimized',
      label: '登录后自动最小化到托盘',
      help: '主窗口不主动弹出，可从托盘或悬浮入口手动打开；优先于启动显示设置。',
    })}
    <section class="startup-check">
      <h3>本机检查结果</h3>
      <div id="startupCheckResults" role="status">${found ? statusLines(startupLines(found)) : nothing}</div>
      <p>${found ? checkedAtLine(found) : nothing}</p>
      <p>本地正常表示配置与资料可读取，登录身份仍需联网确认。任务被权限或安全软件阻止时会显示异常。</p>
    </section>`,
  drawButtons: (form) => {
    const isOff = form.busy || !found?.supported
    return html`
      <button class="button quiet" ?disabled=${form.busy} @click=${() => checkNow(form)}>立即检查</button>
      <button class="button soft" ?disabled=${isOff} @click=${() => repair(form)}>修复启动设置</button>
      <button class="button soft" ?disabled=${isOff} @click=${() => enableAll(form)}>一键启用三项</button>`
  },
} satisfies SettingsPanel<StartupPreferences>
