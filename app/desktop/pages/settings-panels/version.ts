import { ask } from '../../../page-kit/channels'
import { statusLines } from '../../../settings/kit/settings-fields'
import type { SettingsPanel } from '../../../settings/kit/settings-panel'

type Values = { version: string; platform: string; arch: string }

export default {
  id: 'versionStatus',
  tabs: ['runtime/version'],
  load: () => ask('get-app-branding'),
  draw: ({ values: { version, platform, arch } }) =>
    statusLines({ 客户端版本: version || '暂未取得版本号', 系统架构: `${platform} / ${arch}` }),
} satisfies SettingsPanel<Values>
