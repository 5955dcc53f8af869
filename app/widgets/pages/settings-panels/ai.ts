import { ask, listen } from '../../../page-kit/channels'
import { displayModePanel } from '../display-mode-panel'

const panel = displayModePanel({
  name: 'ai',
  id: 'aiFloatTab',
  tabs: ['desktop/ai'],
  title: 'AI 助手悬浮设置',
  note: '可设置为一直显示、仅课间显示或不显示。',
  help: '侧边快捷入口开启时，由它打开 AI 助手，悬浮图标不显示。',
  called: '悬浮图标',
  saveLabel: '保存 AI 悬浮设置',
  saved: 'AI 助手悬浮设置已保存。',
  modeId: 'aiFloatDisplayMode',
  read: 'get-ai-float-settings',
  save: 'save-ai-float-setting',
  open: 'open-ai-floating-icon',
  news: 'ai-float-settings-updated',
})

export default {
  ...panel,
  async load() {
    const [own, { enabled }] = await Promise.all([panel.load(), ask('edge-shortcuts-settings-get')])
    return { ...own, isReplaced: enabled }
  },
  follow(take) {
    panel.follow?.(take)
    listen('edge-shortcuts-settings-updated', ({ enabled }) => take({ isReplaced: enabled }))
  },
} satisfies typeof panel
