import type { ClassroomMode } from '../../desktop/shared/classroom-modes'

/** The contents of the settings centre. A tab is there once a feature has put a panel into it. */
export const SettingsCategoryRoutes = [
  {
    id: 'wallpaper',
    label: '动态壁纸',
    tabs: {
      basic: '基础设置',
      background: '背景样式',
      modules: '显示模块',
      ordering: '布局排序',
      customLayout: '自定义布局',
      bigText: '桌面大字',
      ranking: '轮播规则',
      questions: '课堂题目',
    },
  },
  {
    id: 'desktop',
    label: '桌面与悬浮',
    tabs: { shortcuts: '侧边快捷入口', courses: '课程悬浮', leave: '请假缺勤悬浮', ai: 'AI助手悬浮', countdown: '倒计时' },
  },
  {
    id: 'classroom',
    label: '早午读与自习',
    tabs: { reading: '早读设置', noon: '午读设置', study: '自习设置' } satisfies Record<ClassroomMode, string>,
  },
  { id: 'attendance', label: '考勤与卫生', tabs: { plans: '考勤计划', behavior: '确认方式', hygiene: '卫生计划', records: '完成记录' } },
  {
    id: 'playback',
    label: '定时播放',
    tabs: { custom: '新建任务', audio: '本地音频', builtin: '系统内设', tasks: '任务管理', modules: '执行开关' },
  },
  { id: 'content', label: '内容与提醒', tabs: { safety: '每日安全', quotes: '名言警句', weather: '天气位置' } },
  {
    id: 'general',
    label: '通用设置',
    tabs: { startup: '启动与登录', system: '启动与托盘', fonts: '字体大小', camera: '摄像头', updates: '客户端更新', exit: '退出审批' },
  },
  { id: 'runtime', label: '运行状态', tabs: { connection: '连接状态', features: '功能运行', pending: '待同步记录', version: '版本信息' } },
] as const

type Category = (typeof SettingsCategoryRoutes)[number]
type TabsOf<Of extends Category> = Of extends Category ? `${Of['id']}/${keyof Of['tabs'] & string}` : never

export type SettingsCategory = Category['id']
/** Category and group: `content/quotes`. */
export type SettingsTab = TabsOf<Category>

/** All tabs in their order. */
export const settingsTabs = SettingsCategoryRoutes.flatMap(({ id: category, tabs }) =>
  Object.entries(tabs).map(([group, label]) => ({ id: `${category}/${group}` as SettingsTab, category, group, label })),
)
