import { html } from 'lit-html'
import { failure } from '../../../desktop/shared/outcome'
import { displaySettingsPart } from '../../../display-settings/kit/display-settings-part'
import { choice, textEntry } from '../../../settings/kit/settings-fields'
import type { SettingsPanel } from '../../../settings/kit/settings-panel'
import { coordinates } from '../../shared/weather'

const part = displaySettingsPart('locationMode', 'manualLocationName', 'manualLatitude', 'manualLongitude')

export default {
  id: 'weatherTab',
  tabs: ['content/weather'],
  title: '天气位置设置',
  note: '可选择网络定位，或手动填写位置名称与经纬度。',
  ...part,
  async save(edited, form) {
    const { locationMode, manualLatitude, manualLongitude } = { ...form.stored, ...edited }
    const isPlaced = `${manualLatitude}${manualLongitude}`.trim() !== ''
    if (locationMode === 'manual' && isPlaced && !coordinates(manualLatitude, manualLongitude))
      return failure('经纬度不正确：纬度在 -90 到 90 之间，经度在 -180 到 180 之间。也可以都不填，只写位置名称。')
    return part.save(edited)
  },
  saveLabel: () => '保存天气设置',
  saved: '天气设置已保存。',
  draw(form) {
    const disabled = form.values.locationMode !== 'manual'
    return html`
      ${choice(form, 'locationMode', { label: '数据来源', options: { auto: '网络定位', manual: '手工输入' } })}
      ${textEntry(form, 'manualLocationName', { label: '位置名称', placeholder: '例如：广东省 深圳市 南山区', disabled })}
      ${textEntry(form, 'manualLatitude', { label: '纬度', placeholder: '例如：22.5431', disabled })}
      ${textEntry(form, 'manualLongitude', { label: '经度', placeholder: '例如：114.0579', disabled })}`
  },
} satisfies SettingsPanel<typeof part.defaults>
