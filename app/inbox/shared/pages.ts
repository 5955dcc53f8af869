import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [
  {
    page: 'broadcast-home',
    tool: {
      id: 'home',
      entries: [
        { area: 'receive', place: 1, id: 'realtime-broadcast', label: '实时广播', broadcastTab: 'realtime-broadcast' },
        { area: 'receive', place: 2, id: 'message-filter', label: '消息筛选', broadcastTab: 'message-filter' },
        { area: 'receive', place: 3, id: 'printer-settings', label: '打印设置', broadcastTab: 'printer-settings' },
        { area: 'receive', place: 4, id: 'download-settings', label: '下载设置', broadcastTab: 'download-settings' },
        { area: 'receive', place: 5, id: 'device-info', label: '设备信息', broadcastTab: 'device-info' },
      ],
      quickAction: { id: 'broadcast', label: '广播接收', icon: 'broadcast' },
    },
  },
] satisfies FeaturePage[]
