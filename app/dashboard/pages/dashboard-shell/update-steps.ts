import { fields, firstText, number } from '../../../desktop/shared/read'

export type UpdateStep = {
  title: string
  /** Undefined leaves the one that is shown. */
  version?: string
  message: string
  /** In percent; undefined while nothing is loaded. */
  progress?: number
  /** Undefined while there is nothing to do but wait. */
  next?: { label: string; does: 'download-update' | 'install-update' | 'check-for-update' | 'close' }
  waiting?: string
  later?: string
  /** Set when there is no update, which is told only to somebody who has asked. */
  isNothing?: true
}

/** What the update card says at each step, by the push that announces it. */
export const updateSteps = {
  'update-available': (update: unknown): UpdateStep => ({
    title: '发现新版本',
    version: versionOf(update),
    message: '可以下载更新，下载期间不影响当前使用。',
    next: { label: '更新', does: 'download-update' },
    later: '稍后',
  }),
  'download-progress'(download: unknown): UpdateStep {
    const { percent, bytesPerSecond } = fields(download)
    const speed = number(bytesPerSecond) / 1024 / 1024
    return {
      title: '正在下载更新',
      message: `更新包正在下载${speed > 0 ? ` · ${speed.toFixed(1)} MB/s` : ''}`,
      progress: Math.round(Math.min(100, Math.max(0, number(percent) || 0))),
      waiting: '下载中',
    }
  },
  'update-downloaded': (): UpdateStep => ({
    title: '更新已下载',
    message: '重启后即可完成安装。',
    progress: 100,
    next: { label: '重启安装', does: 'install-update' },
    later: '稍后',
  }),
  'update-error': (message: unknown): UpdateStep => ({
    title: '更新失败',
    message: (typeof message === 'string' && message) || '更新失败',
    next: { label: '重试', does: 'check-for-update' },
    later: '关闭',
  }),
  'update-not-available': (current: unknown): UpdateStep => ({
    title: '已是最新版本',
    version: versionOf(current),
    message: '当前版本无需更新。',
    next: { label: '关闭', does: 'close' },
    isNothing: true,
  }),
}

function versionOf(update: unknown): string {
  const version = firstText(update, 'newVersion', 'version')
  return version && `v${version}`
}
