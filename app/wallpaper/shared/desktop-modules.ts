const TABLE = [
  { id: 'seats', label: '座位表（壁纸底层）', enabled: false },
  { id: 'clock', label: '时间与班级', enabled: true },
  { id: 'courses', label: '当天课程', enabled: true },
  { id: 'questions', label: '课堂题目（接收展示）', enabled: true },
  { id: 'homework', label: '今日作业', enabled: true },
  { id: 'missingHomework', label: '未交作业学生', enabled: false },
  { id: 'ranking', label: '班级积分榜', enabled: true },
  { id: 'schoolRanking', label: '全校积分榜', enabled: false },
  { id: 'checkins', label: '打卡进度', enabled: true },
  { id: 'reading', label: '朗读表现', enabled: true },
  { id: 'groups', label: '学习小组', enabled: true },
  { id: 'notices', label: '通知与今日待办', enabled: true },
  { id: 'duty', label: '今日值日', enabled: true },
  { id: 'leaves', label: '考勤', enabled: true },
  { id: 'praise', label: '今日表扬', enabled: true },
  { id: 'birthdays', label: '生日祝福', enabled: true },
  { id: 'weather', label: '天气', enabled: true },
  { id: 'countdown', label: '倒计时事项', enabled: false },
  { id: 'cadres', label: '班干部', enabled: false },
  { id: 'quote', label: '每日寄语', enabled: false },
  { id: 'teacherMessage', label: '班主任寄语', enabled: true },
  { id: 'bigText', label: '桌面大字', enabled: false },
  { id: 'safety', label: '每日安全（每2分钟轮播）', enabled: true },
] as const

export type ModuleId = (typeof TABLE)[number]['id']
export type CanvasModuleId = Exclude<ModuleId, 'seats'>
export type PagedModuleId = Exclude<CanvasModuleId, 'clock' | 'weather' | 'countdown' | 'bigText'>
export type SideModuleId = (typeof SIDE_MODULES)[number]

/** What the wallpaper can show. Every list of modules keeps this order. */
export const MODULES: readonly { id: ModuleId; label: string; enabled: boolean }[] = TABLE

/** A module's name alone, where there is no room for more. */
export const moduleName = (id: ModuleId): string => MODULES.find((module) => module.id === id)?.label.replace(/（.*/, '') ?? ''

/** The small cards beside the main content. */
export const SIDE_MODULES = ['duty', 'praise', 'checkins', 'reading', 'groups', 'birthdays', 'cadres', 'quote'] as const

/** In the header, unless the teacher laid out the wallpaper. */
export const TOP_BAR_MODULES = ['weather', 'countdown'] as const

/** What can be placed freely; the seats lie under everything. */
export const CUSTOM_CANVAS_MODULES = TABLE.map(({ id }) => id).filter((id): id is CanvasModuleId => id !== 'seats')

const ONE_PAGE: readonly ModuleId[] = ['clock', 'weather', 'countdown', 'bigText']
export const PAGED_MODULES = CUSTOM_CANVAS_MODULES.filter((id): id is PagedModuleId => !ONE_PAGE.includes(id))
