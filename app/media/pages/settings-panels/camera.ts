import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { failure, type Outcome } from '../../../desktop/shared/outcome'
import { ask, tell, textForPeople } from '../../../page-kit/channels'
import { row, unfolding } from '../../../settings/kit/settings-fields'
import type { SettingsForm, SettingsPanel } from '../../../settings/kit/settings-panel'
import { type CameraDevice, cameraMessage, listCameras } from '../../kit/camera'
import { closeStream } from '../../kit/close-stream'
import { type CameraPreference, type CameraPreferences, type CameraUse, cameraUses } from '../../shared/camera-preference'

/** A use without a camera of its own takes whichever suits it. */
type Values = Record<CameraUse, CameraPreference | null>

const uses = Object.keys(cameraUses) as CameraUse[]
const diagnostics: readonly CameraUse[] = ['qrTest', 'personCount']
const everyday = uses.filter((use) => !diagnostics.includes(use))

let cameras: readonly CameraDevice[] = []
/** Before the cameras were listed, nothing can be said of those that are missing. */
let listed = false
let shown: SettingsForm<Values> | undefined

navigator.mediaDevices?.addEventListener('devicechange', async () => {
  await findCameras()
  shown?.redraw()
})

const valuesOf = (stored: CameraPreferences) => Object.fromEntries(uses.map((use) => [use, stored[use] ?? null])) as Values

async function findCameras(): Promise<Outcome> {
  try {
    cameras = await listCameras()
    listed = true
    return { success: true, message: cameras.length ? `已找到 ${cameras.length} 个摄像头。` : '没有找到摄像头，请检查连接。' }
  } catch (error) {
    return failure(`无法读取摄像头：${cameraMessage(error)}`)
  }
}

/** The system tells the cameras' names only to those who have opened one. */
async function nameCameras(): Promise<Outcome> {
  let stream: MediaStream | undefined
  try {
    stream = await navigator.mediaDevices.getUserMedia({ video: true })
    return await findCameras()
  } catch (error) {
    return failure(`无法读取摄像头：${cameraMessage(error)}`)
  } finally {
    closeStream(stream)
  }
}

/** The system gives such a camera no name, and the list calls it by its number. */
const isUnnamed = ({ label }: CameraDevice) => /^摄像头 \d+$/.test(label)
const isGone = (choice: CameraPreference | null) => !!choice && !cameras.some(({ deviceId }) => deviceId === choice.deviceId)

function cameraOf(form: SettingsForm<Values>, use: CameraUse) {
  const choice = form.values[use]
  const change = ({ target }: Event) => {
    const { value } = target as HTMLSelectElement
    const camera = [...cameras, ...(form.stored[use] ? [form.stored[use]] : [])].find(({ deviceId }) => deviceId === value)
    form.edit({ [use]: camera ? { deviceId: camera.deviceId, label: camera.label } : null })
  }
  const option = ({ deviceId, label }: CameraDevice) =>
    html`<option value=${deviceId} .selected=${live(deviceId === choice?.deviceId)}>${label}</option>`
  const control = html`
    <select id="camera-${use}" class="input" ?disabled=${form.busy} @change=${change}>
      <option value="" .selected=${live(!choice)}>自动选择（未锁定）</option>
      ${cameras.map(option)}
      ${choice && isGone(choice) ? option({ ...choice, label: `${choice.label || '已选摄像头'}${listed ? '（未连接）' : ''}` }) : nothing}
    </select>`
  return row({ id: `camera-${use}`, label: cameraUses[use].label }, control)
}

function status(form: SettingsForm<Values>): string {
  if (!listed) return ''
  if (uses.some((use) => isGone(form.values[use]))) return '部分已选设备当前不可用，已保留选择。'
  if (!cameras.length) return '尚未取得可选摄像头。请连接设备，或点击「识别摄像头名称」。'
  return cameras.some(isUnnamed) ? '可点击「识别摄像头名称」查看设备名称。' : ''
}

export default {
  id: 'cameraSettingsTab',
  tabs: ['general/camera'],
  title: '摄像头设置',
  note: '可为每项功能固定一个摄像头；识别名称可能短暂开启系统默认摄像头，读取完成后会关闭。',
  async load() {
    const [stored] = await Promise.all([ask('get-camera-preferences'), findCameras()])
    return valuesOf(stored)
  },
  async save(edited) {
    try {
      return { success: true, stored: valuesOf(await ask('save-camera-preferences', edited)) }
    } catch (error) {
      return failure(`保存失败：${textForPeople(error) || '请重试。'}`)
    }
  },
  saveLabel: () => '保存摄像头设置',
  saved: '已保存摄像头设置，下次开启摄像头时生效。',
  draw(form) {
    shown = form
    const text = status(form)
    return html`
      ${text ? html`<p class="notice warn" role="status">${text}</p>` : nothing}
      ${everyday.map((use) => cameraOf(form, use))}
      ${unfolding(
        '诊断工具',
        html`
          ${diagnostics.map((use) => cameraOf(form, use))}
          <div class="buttons camera-tools">
            <button class="button soft" @click=${() => tell('open-person-count-test')}>打开人数检测测试</button>
            <button class="button soft" @click=${() => tell('open-qr-test-window')}>打开二维码测试</button>
          </div>`,
      )}`
  },
  drawButtons: (form) => html`
    <button class="button quiet" ?disabled=${form.busy} @click=${() => form.run(findCameras)}>刷新设备</button>
    <button class="button soft" ?disabled=${form.busy} @click=${() => form.run(nameCameras)}>识别摄像头名称</button>`,
} satisfies SettingsPanel<Values>
