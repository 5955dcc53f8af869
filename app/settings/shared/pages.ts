import type { FeaturePage } from '../../dashboard/shared/feature-page'

/** A panel of the settings that has a place of its own in the navigation. */
const playback = (place: number, id: string, label: string) =>
  ({ area: 'recurring', place, id, label, category: 'localRecurringTab', group: id }) as const

export default [
  {
    page: 'settings',
    tool: {
      id: 'settings',
      entries: [
        { area: 'settings', place: 1, label: '设置分类' },
        playback(1, 'custom', '新建广播'),
        playback(2, 'audio', '本地音频'),
        playback(3, 'builtin', '系统内设'),
        playback(4, 'tasks', '任务管理'),
        playback(5, 'modules', '执行开关'),
      ],
    },
  },
] satisfies FeaturePage[]
