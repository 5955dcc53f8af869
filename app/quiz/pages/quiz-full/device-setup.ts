import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { refuse } from '../../../desktop/shared/outcome'
import type { DeviceConfiguration, QuizDeviceView } from '../../shared/devices'
import { classKeyOf, classroomCode, faultOfConfiguration, infraredPin } from '../../shared/managed-devices'
import type { Dialogs } from './dialogs'
import type { QuizConsole } from './quiz-console'
import { hardware } from './quiz-requests'

const MODES = [
  ['ir', '红外遥控器'],
  ['buttons', '实体按键'],
  ['mixed', '红外与实体按键'],
] as const
const bytesOf = (text: string) => new TextEncoder().encode(text).length

/** Tells a board over its cable which network it joins, and how it is pressed. The password is kept nowhere. */
export function createDeviceSetup({ dialogs, quiz }: { dialogs: Dialogs; quiz: QuizConsole }) {
  const { state, say, attempt } = quiz
  let id = ''
  let target = { code: '', name: '' }
  let pin = ''

  async function save(form: HTMLFormElement): Promise<void> {
    const entered = Object.fromEntries(new FormData(form)) as Record<string, string>
    const { ssid = '', password = '', mode, irPin, code = '', name = '' } = entered
    const configuration: DeviceConfiguration = {
      ssid,
      password,
      mode: mode as DeviceConfiguration['mode'],
      irPin: Number(irPin),
      targetClassKey: classKeyOf(code),
      targetClassName: name.trim(),
    }
    const fault = faultOfConfiguration(configuration, bytesOf)
    if (fault) refuse(fault)
    await hardware('configure', { id, configuration })
    form.reset()
    dialog.close()
    say('配置已由设备确认保存，正在重新连接。')
  }

  const dialog = dialogs.add(
    'device-setup-dialog',
    '设备网络与输入',
    () => html`
      <p>通过USB写入设备配置。保存后设备会连接新网络；绑定关系保持。</p>
      <form @submit=${(event: Event) => {
        event.preventDefault()
        void attempt(() => save(event.target as HTMLFormElement))
      }}>
        <label class="field"><span>Wi-Fi名称</span><input class="input" name="ssid" required maxlength="32" autocomplete="off"></label>
        <label class="field"><span>Wi-Fi密码</span>
          <input class="input" name="password" type="password" maxlength="64" autocomplete="new-password" placeholder="开放网络留空"></label>
        <label class="field"><span>输入方式</span>
          <select class="input" name="mode">${MODES.map(([value, text]) => html`<option value=${value}>${text}</option>`)}</select></label>
        <label class="field"><span>红外信号GPIO</span>
          <input class="input" name="irPin" type="number" min="0" max="48" required .value=${live(pin)}
            @input=${({ target: field }: Event) => (pin = (field as HTMLInputElement).value)}></label>
        <label class="field"><span>目标教室码（选填）</span>
          <input class="input" name="code" maxlength="28" autocomplete="off" placeholder="留空不限教室" .value=${live(target.code)}
            @input=${({ target: field }: Event) => (target.code = (field as HTMLInputElement).value)}></label>
        <label class="field"><span>教室名称（选填）</span>
          <input class="input" name="name" maxlength="40" autocomplete="off" .value=${live(target.name)}
            @input=${({ target: field }: Event) => (target.name = (field as HTMLInputElement).value)}></label>
        <div class="wide buttons">
          <button type="button" class="button quiet" @click=${() => {
            const { key, className = '' } = state.snapshot?.scope ?? {}
            target = { code: classroomCode(key), name: className }
            dialogs.draw()
          }}>使用当前教室</button>
          <button class="button">保存到设备</button>
        </div>
      </form>`,
    () => dialog.element.querySelector('form')?.reset(),
  )

  return (device: QuizDeviceView): void => {
    const known = state.snapshot?.hardware.devices.find((each) => each.id === device.id)
    id = device.id
    pin = `${infraredPin(device.kind)}`
    target = { code: classroomCode(known?.targetClassKey), name: known?.targetClassName ?? '' }
    dialog.open()
  }
}
