import { displayModePanel } from '../display-mode-panel'

export default displayModePanel({
  name: 'leave',
  id: 'leaveAttendanceTab',
  tabs: ['desktop/leave'],
  title: '请假缺勤悬浮设置',
  note: '选择桌面悬浮窗的显示方式，登录页对应开关会与这里同步。',
  help: '主窗口打开时收成左侧的小按钮，点一下看名单；字号大、放不下时先隐藏。',
  called: '悬浮窗',
  saveLabel: '保存请假缺勤设置',
  saved: '请假缺勤悬浮设置已保存。',
  modeId: 'leaveAttendanceDisplayMode',
  read: 'get-leave-attendance-settings',
  save: 'save-leave-attendance-setting',
  open: 'open-leave-attendance-floating',
  news: 'leave-attendance-settings-updated',
})
