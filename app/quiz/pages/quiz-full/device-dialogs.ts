import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { chinaClock } from '../../../desktop/shared/china-time'
import { refuse } from '../../../desktop/shared/outcome'
import type { PairingCode } from '../../shared/channels'
import type { QuizDeviceView } from '../../shared/devices'
import type { ManagedDevice } from '../../shared/managed-devices'
import type { Dialogs } from './dialogs'
import type { QuizConsole } from './quiz-console'
import type { Call } from './quiz-requests'

// The small dialogs in which a teacher changes one device.

interface Needs {
  dialogs: Dialogs
  quiz: QuizConsole
  call: Call
}

/** Lets older devices in, which know a code instead of announcing themselves. */
export function createPairingDialog({ dialogs, quiz }: Needs) {
  const { control, attempt } = quiz
  let pairing: PairingCode | undefined

  const renew = async () => {
    pairing = await control('pairing')
    dialogs.draw()
  }

  const dialog = dialogs.add(
    'pair-dialog',
    '教室配对',
    () => html`
      <p>设备首次配置时，填写下面的地址和配对码。</p>
      ${(pairing?.addresses.length ? pairing.addresses : ['127.0.0.1']).map((address) => html`<p class="address">http://${address}:${pairing?.port}</p>`)}
      <p class="code">${pairing?.code}</p>
      <p>配对码有效期10分钟，仅在设备首次接入或重新配置时使用。电脑与设备需处于可互访的局域网，设备连接2.4GHz Wi‑Fi。配对后，下次通电自动重连。</p>
      <div class="buttons"><button class="button" @click=${() => attempt(renew)}>更新配对码</button></div>`,
    () => control('close-pairing').catch((error) => console.warn('[quiz] pairing goes on:', error)),
  )

  return async () => {
    await renew()
    dialog.open()
  }
}

export function createRenameDialog({ dialogs, quiz }: Needs) {
  const { state, control, take, say, attempt } = quiz
  let id = ''
  let name = ''

  async function save(): Promise<void> {
    const device = state.snapshot?.devices.find((each) => each.id === id)
    if (!device) refuse('设备记录不存在')
    take(await control('device', { ...assignmentOf(device), name }))
    dialog.close()
    say('设备名称已保存。')
  }

  const dialog = dialogs.add(
    'rename-device-dialog',
    '重命名设备',
    () => html`
      <form @submit=${(event: Event) => {
        event.preventDefault()
        void attempt(save)
      }}>
        <label class="field"><span>编号或名称</span>
          <input class="input" required maxlength="24" autocomplete="off" .value=${live(name)}
            @input=${({ target }: Event) => (name = (target as HTMLInputElement).value)}></label>
        <div class="buttons"><button class="button">保存名称</button></div>
      </form>`,
  )

  return (device: QuizDeviceView) => {
    ;({ id, name } = device)
    dialog.open()
  }
}

export function createDeleteDialog({ dialogs, quiz, remove }: Needs & { remove: (id: string) => Promise<void> }) {
  let device: ManagedDevice | undefined

  const dialog = dialogs.add(
    'delete-device-dialog',
    '删除设备记录',
    () => html`
      <p>删除“${device?.name || device?.kind}”在本机的连接记录与当前班级绑定？</p>
      <p>历史作答保留。设备仍通电时会再次被发现，可以重新连接。</p>
      <div class="buttons">
        <button class="button quiet" @click=${dialog.cancel}>取消</button>
        <button class="button danger" @click=${() =>
          quiz.attempt(async () => {
            await remove(device?.id ?? '')
            dialog.close()
            quiz.say('设备记录已删除，历史作答保留。')
          })}>删除记录</button>
      </div>`,
  )

  return (chosen: ManagedDevice) => {
    device = chosen
    dialog.open()
  }
}

/** Shows the code by which a teacher's phone may steer. */
export function createRemoteDialog({ dialogs, quiz, call }: Needs) {
  const { control, take, say, attempt } = quiz
  let remote: { qr: string; expiresAt: number; controllerId: string } | undefined

  const revoke = async () => {
    take(await control('teacher-revoke', { id: remote?.controllerId ?? '' }))
    dialog.close()
    say('教师遥控已解除。')
  }

  const dialog = dialogs.add(
    'teacher-remote-dialog',
    '教师手机遥控',
    () => html`
      <img src=${remote?.qr ?? ''} alt="教师遥控连接二维码">
      <p>使用TavrelAPP或小程序“教师遥控”扫描二维码。手机和接收器需连接同一可互访网络。二维码即本次遥控权限，请由教师扫码。</p>
      <div class="buttons">
        <span class="grow">有效至 ${chinaClock(remote?.expiresAt ?? 0)}</span>
        <button class="button soft" @click=${() => attempt(revoke)}>解除本次遥控</button>
      </div>`,
  )

  return async ({ id }: QuizDeviceView) => {
    const { connection, qr, expiresAt } = await call('teacher-pair', { id })
    remote = { qr, expiresAt, controllerId: connection.controllerId }
    dialog.open()
  }
}

export const assignmentOf = ({ id, name, person, studentId, bindingType, responseMode, groupSize, enabled }: QuizDeviceView) => {
  return { id, name, person, studentId, bindingType, responseMode, groupSize, enabled }
}
