import { html } from 'lit-html'
import { messageScale } from '../../../desktop/shared/screen-scale'
import { ask, listen } from '../../../page-kit/channels'
import { numberEntry } from '../../../settings/kit/settings-fields'
import type { SettingsForm, SettingsPanel } from '../../../settings/kit/settings-panel'
import { DISPLAY_FONT_DEFAULTS, type DisplayPreferences } from '../../shared/display-preferences'

type Form = SettingsForm<DisplayPreferences>

const restore = (form: Form) =>
  form.run(async () => {
    const defaults = await ask('get-display-font-defaults')
    await ask('save-display-preferences', defaults)
    form.edit(defaults)
    return { success: true, message: '已恢复默认字体并立即生效' }
  })

/** As large as a popup shows it on this screen, however much this page itself is scaled. */
const previewSize = ({ values, stored }: Form) =>
  (values.popupFontSize * messageScale(screen) * DISPLAY_FONT_DEFAULTS.uiFontSize) / stored.uiFontSize

export default {
  id: 'fontsTab',
  tabs: ['general/fonts'],
  load: () => ask('get-display-preferences'),
  follow: (take) => void listen('display-preferences-updated', take),
  save: async (edited) => ({ success: true, stored: await ask('save-display-preferences', edited) }),
  saveLabel: () => '保存字体设置',
  saved: '字体设置已保存并立即生效',
  draw: (form) => html`
    ${numberEntry(form, 'popupFontSize', { label: '广播弹窗正文字体（16–160像素）', least: 16, most: 160 })}
    ${numberEntry(form, 'fullscreenFontSize', { label: '全屏广播正文字体（16–160像素）', least: 16, most: 160 })}
    ${numberEntry(form, 'uiFontSize', { label: '整体界面字号（基准14像素，悬浮窗保持原字号）', least: 12, most: 24 })}
    <p id="broadcastFontPreview" style="font-size: ${previewSize(form)}px">广播正文预览：请同学们做好准备。</p>`,
  drawButtons: (form) => html`
    <button class="button quiet" ?disabled=${form.busy} @click=${() => restore(form)}>恢复默认字体</button>`,
} satisfies SettingsPanel<DisplayPreferences>
