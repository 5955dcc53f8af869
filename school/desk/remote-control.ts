import { html } from 'lit-html'
import { chinaClock, chinaDate, chinaDateTime, chinaMoment } from '../../app/desktop/shared/china-time'
import { icon } from '../../app/page-kit/icons'
import { addTab, school } from './kit'
import type { DeskClass } from './state'

const PROGRAMS = {
  browser: '浏览器',
  wechat: '微信',
  wecom: '企业微信',
  dingtalk: '钉钉',
  tencent_meeting: '腾讯会议',
  qq: 'QQ',
  camera: '相机',
}
const WEEKDAYS = [1, 2, 3, 4, 5]

const given = (event: SubmitEvent) => {
  event.preventDefault()
  return new FormData(event.target as HTMLFormElement)
}

addTab({
  group: '教室电脑',
  title: '远程控制',
  view: ({ id: classId, remoteControl, exitApproval: { settings } }) => html`<div class="remote-control">
    <form class="row" @submit=${(event: SubmitEvent) => school.remoteControl.lock(String(given(event).get('code')), classId)}>
      <input class="input" style="width: 12em" name="code" aria-label="解锁密码" placeholder="解锁密码" inputmode="numeric" maxlength="6" .defaultValue=${'135790'} />
      <button class="button">${icon('lock')}应用锁屏</button>
      <button type="button" class="button soft" @click=${() => school.remoteControl.unlock(classId)}>应用解锁</button>
      <button type="button" class="button quiet" @click=${() => school.remoteControl.lockSession(classId)}>锁定 Windows</button>
    </form>

    <h2>关机</h2>
    <p class="faint">${shutdownState(remoteControl)}</p>
    <form class="row" @submit=${(event: SubmitEvent) => planShutdown(given(event), classId)}>
      <input class="input" style="width: auto" type="time" name="time" aria-label="关机时间" required .defaultValue=${chinaClock(Date.now() + 240_000)} />
      <label class="check"><input type="checkbox" name="weekly" />每个上学日</label>
      <button class="button">预约关机</button>
      <button type="button" class="button soft" @click=${() => school.remoteControl.cancelShutdown(classId)}>取消关机</button>
      <button type="button" class="button soft danger" @click=${() => school.remoteControl.shutDown(classId)}>立即关机</button>
    </form>

    <h2>打开应用</h2>
    <div class="row">
      ${Object.entries(PROGRAMS).map(
        ([id, label]) => html`<button class="button soft" @click=${() => school.remoteControl.launch(id, classId)}>${label}</button>`,
      )}
    </div>

    <h2>退出审批</h2>
    <div class="row">
      ${requirement('退出程序需要教师确认', settings.requireForQuit, (requireForQuit) => ({ requireForQuit }))}
      ${requirement('退出账号需要教师确认', settings.requireForLogout, (requireForLogout) => ({ requireForLogout }))}
    </div>
  </div>`,
})

type Requirements = Parameters<typeof school.exitApproval.require>[0]

const requirement = (label: string, isOn: boolean, wanted: (on: boolean) => Requirements) => html`
  <label class="check switch">
    <input type="checkbox" role="switch" .checked=${isOn} @change=${() => school.exitApproval.require(wanted(!isOn))} />${label}
  </label>
`

function shutdownState({ shutdownAt, isWeekly, isShuttingDown }: DeskClass['remoteControl']): string {
  if (isShuttingDown) return '教室正在关机倒计时。'
  if (!shutdownAt) return '没有关机预约。到时教室里有 120 秒可以取消。'
  return `${isWeekly ? '每个上学日，下次' : '预约在'} ${chinaDateTime(shutdownAt)} 关机。`
}

/** A time that is over today is meant for tomorrow. */
function planShutdown(form: FormData, classId: number): void {
  const time = String(form.get('time'))
  const today = chinaMoment(chinaDate(Date.now()), time)
  const once = { shutdownAt: today > Date.now() ? today : today + 86_400_000 }
  void school.remoteControl.planShutdown(form.get('weekly') ? { repeatDays: WEEKDAYS, time } : once, classId)
}
