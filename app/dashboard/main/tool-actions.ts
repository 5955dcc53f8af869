import type { ToolId } from '../shared/tools'

/** The tools of the main window that one touch opens from outside of it. */
export const toolActions: readonly { id: string; tool: ToolId; label: string; icon: string }[] = [
  { id: 'home', tool: 'welcome', label: '主界面', icon: 'home' },
  { id: 'ai', tool: 'ai', label: 'AI助手', icon: 'sparkle' },
  { id: 'courses', tool: 'schedule', label: '课程表', icon: 'calendar' },
  { id: 'seats', tool: 'seats', label: '座位表', icon: 'seats' },
  { id: 'broadcast', tool: 'home', label: '广播接收', icon: 'broadcast' },
  { id: 'homework', tool: 'homework', label: '收作业', icon: 'book' },
  { id: 'attendanceRecords', tool: 'attendance', label: '考勤记录', icon: 'attendance' },
  { id: 'violations', tool: 'violations', label: '违纪登记', icon: 'warning' },
  { id: 'points', tool: 'points', label: '学生积分', icon: 'star' },
  { id: 'dailyQuestion', tool: 'dailyQuestion', label: '每日一练', icon: 'question' },
  { id: 'dataCollection', tool: 'dataCollection', label: '数据收集', icon: 'paper' },
  { id: 'duty', tool: 'duty', label: '值日生表', icon: 'broom' },
  { id: 'cadres', tool: 'cadres', label: '班干部', icon: 'people' },
  { id: 'exam', tool: 'exam', label: '考试大屏', icon: 'monitor' },
  { id: 'contact', tool: 'contact', label: '联系老师', icon: 'message' },
]
