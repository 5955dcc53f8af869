import type { ClassDataModule } from '../../desktop/shared/class-data-modules'

/**
 * All that has to be said about a card of the wallpaper, in one place. What it shows is made in `wallpaper-data.ts`
 * and drawn by `module-rows.ts`.
 */
export interface Card {
  /** The card's name in the settings. What stands in brackets is left out where there is no room. */
  label: string
  /** Whether the card is on until a teacher has chosen. */
  enabled: boolean
  /** On a teacher's own layout: the size that suits its kind of information, in fractions of the screen, and that shape's name. */
  box?: { w: number; h: number; shape: string }
  /** What the card's data is called as long as it has not come: `值日待同步`. */
  data?: string
  /** What the card says when there is no data. */
  nothing?: string
  /** The class data without which it has nothing to show. */
  needs?: readonly ClassDataModule[]
  /** The class data that completes it, such as the pupils' names. */
  uses?: readonly ClassDataModule[]
  /** One of the pages' icons, in front of the title of a small card. */
  icon?: string
  /** Made-up contents, as much of them as there mostly is, so that a teacher sees in the editor what fits. */
  sample?: readonly SampleRow[]
}

/** One line of what a card may show: a name for it, its text, and what stands at its end. */
export type SampleRow = { label?: string; text?: string; names?: readonly string[]; end?: string }

const rows = (...lines: [label: string, text?: string, end?: string][]): SampleRow[] =>
  lines.map(([label, text, end]) => ({ label, text, end }))

const TABLE = {
  seats: {
    label: '座位表（壁纸底层）',
    enabled: false,
  },
  clock: {
    label: '时间与班级',
    enabled: true,
    box: { w: 0.48, h: 0.14, shape: '时间信息条' },
    sample: rows(['08:26', '11月18日 星期三'], ['实验小学', '三年级二班']),
  },
  courses: {
    label: '当天课程',
    enabled: true,
    box: { w: 0.14, h: 0.76, shape: '竖长条' },
    data: '课表',
    nothing: '今日暂无课程安排',
    needs: ['courses', 'periods'],
    sample: rows(
      ['早读', '语文'],
      ['第1节', '数学'],
      ['第2节', '英语'],
      ['第3节', '科学'],
      ['第4节', '体育'],
      ['第5节', '音乐'],
      ['第6节', '美术'],
      ['第7节', '阅读'],
      ['第8节', '班会'],
      ['第9节', '社团'],
    ),
  },
  questions: {
    label: '课堂题目（接收展示）',
    enabled: true,
    box: { w: 0.5, h: 0.42, shape: '横向内容区' },
    data: '课堂题目',
    nothing: '等待教师发送题目',
    sample: rows(
      ['数学 · 单选题', '一个长方形长 8 厘米、宽 5 厘米，它的周长是多少？'],
      ['A', '13 厘米'],
      ['B', '26 厘米'],
      ['C', '40 厘米'],
      ['D', '52 厘米'],
    ),
  },
  homework: {
    label: '今日作业',
    enabled: true,
    box: { w: 0.5, h: 0.3, shape: '横长条' },
    data: '作业',
    nothing: '暂无作业',
    needs: ['homework'],
    sample: rows(['语文', '背诵第十二课，完成生字练习'], ['数学', '练习册第 28 页'], ['英语', '听读第四单元课文']),
  },
  missingHomework: {
    label: '未交作业学生',
    enabled: false,
    box: { w: 0.25, h: 0.32, shape: '分类姓名栏' },
    data: '未交作业名单',
    nothing: '暂无已登记的欠交学生',
    needs: ['studentHomework', 'students'],
    sample: [
      { label: '语文', names: ['王一诺', '李沐辰'] },
      { label: '数学', names: ['张雨桐', '刘子墨', '陈思远'] },
    ],
  },
  ranking: {
    label: '班级积分榜',
    enabled: true,
    box: { w: 0.15, h: 0.76, shape: '竖长条' },
    data: '班级积分榜',
    nothing: '暂无班级积分排名',
    needs: ['ranking'],
    sample: rows(
      ['1', '周若曦', '32'],
      ['2', '王一诺', '29'],
      ['3', '吴佳怡', '27'],
      ['4', '徐浩然', '25'],
      ['5', '孙艺涵', '22'],
      ['6', '胡宇航', '20'],
      ['7', '朱梦琪', '18'],
      ['8', '高俊杰', '15'],
    ),
  },
  schoolRanking: {
    label: '全校积分榜',
    enabled: false,
    box: { w: 0.16, h: 0.76, shape: '竖长条' },
    data: '全校积分榜',
    nothing: '暂无全校积分排名',
    needs: ['schoolRanking'],
    sample: rows(
      ['1', '林诗涵 三年级一班', '46'],
      ['2', '何嘉豪 五年级二班', '41'],
      ['3', '周若曦 三年级二班', '32'],
      ['4', '郭晓彤 四年级三班', '30'],
      ['5', '王一诺 三年级二班', '29'],
      ['6', '马天佑 六年级一班', '28'],
    ),
  },
  checkins: {
    label: '打卡进度',
    enabled: true,
    box: { w: 0.2, h: 0.38, shape: '信息卡片' },
    data: '打卡',
    nothing: '暂无打卡任务',
    needs: ['checkins'],
    icon: 'attendance',
    sample: rows(['晨读打卡', '38/42'], ['口算练习', '35/42'], ['运动打卡', '30/42']),
  },
  reading: {
    label: '朗读表现',
    enabled: true,
    box: { w: 0.2, h: 0.38, shape: '信息卡片' },
    data: '朗读',
    nothing: '暂无朗读记录',
    icon: 'book',
    sample: rows(['罗雅静', '95 分', '12 分钟'], ['梁博文', '92 分', '10 分钟'], ['宋雨欣', '90 分', '9 分钟']),
  },
  groups: {
    label: '学习小组',
    enabled: true,
    box: { w: 0.19, h: 0.58, shape: '竖向名单' },
    data: '学习小组',
    nothing: '暂无学习小组',
    needs: ['studentGroups'],
    icon: 'people',
    sample: rows(
      ['第一组', '组长 王一诺\n李沐辰、张雨桐、刘子墨'],
      ['第二组', '组长 陈思远\n杨欣怡、赵子涵、黄梓轩'],
      ['第三组', '组长 周若曦\n吴佳怡、徐浩然、孙艺涵'],
    ),
  },
  notices: {
    label: '通知与今日待办',
    enabled: true,
    box: { w: 0.52, h: 0.28, shape: '横长条' },
    data: '通知',
    nothing: '暂无通知与待办',
    needs: ['todos', 'broadcasts'],
    sample: rows(['学校通知', '周五下午举行消防演练'], ['班级通知', '明天穿校服、带好跳绳'], ['今日待办', '收齐春游回执']),
  },
  duty: {
    label: '今日值日',
    enabled: true,
    box: { w: 0.15, h: 0.8, shape: '竖长条' },
    data: '值日',
    nothing: '今日暂无值日安排',
    uses: ['cadres'],
    icon: 'people',
    sample: rows(
      ['王一诺', '扫地'],
      ['李沐辰', '扫地'],
      ['张雨桐', '拖地'],
      ['刘子墨', '擦黑板'],
      ['陈思远', '倒垃圾'],
      ['杨欣怡', '擦窗台'],
      ['赵子涵', '整理图书角'],
    ),
  },
  leaves: {
    label: '考勤',
    enabled: true,
    box: { w: 0.25, h: 0.32, shape: '分类姓名栏' },
    data: '请假',
    nothing: '暂无请假或缺勤记录',
    sample: [
      { label: '请假', names: ['陈思远 1天', '赵子涵 2节'] },
      { label: '缺勤', names: ['何嘉豪 1节'] },
    ],
  },
  praise: {
    label: '今日表扬',
    enabled: true,
    box: { w: 0.3, h: 0.3, shape: '横向内容区' },
    data: '表扬',
    nothing: '暂无表扬记录',
    needs: ['praise'],
    uses: ['students'],
    icon: 'thumb',
    sample: rows(['郭晓彤', '主动帮助同学整理图书角'], ['许嘉懿', '作业书写工整']),
  },
  birthdays: {
    label: '生日祝福',
    enabled: true,
    box: { w: 0.25, h: 0.26, shape: '信息卡片' },
    data: '生日',
    nothing: '今日暂无生日祝福',
    needs: ['students'],
    icon: 'gift',
    sample: rows(['今日生日', '罗雅静、傅梓萱'], ['祝福', '祝你们生日快乐，天天进步！']),
  },
  weather: {
    label: '天气',
    enabled: true,
    box: { w: 0.2, h: 0.18, shape: '天气卡片' },
    data: '天气',
    nothing: '暂无天气信息',
    sample: rows(['多云', '22°C'], ['深圳']),
  },
  countdown: {
    label: '倒计时事项',
    enabled: false,
    box: { w: 0.22, h: 0.2, shape: '倒计时卡片' },
    data: '倒计时',
    nothing: '请先设置倒计时事项、日期和时间',
    sample: rows(['距期末考试', '15', '天'], ['2027.01.14 09:00']),
  },
  cadres: {
    label: '班干部',
    enabled: false,
    box: { w: 0.18, h: 0.48, shape: '竖向名单' },
    data: '班干部',
    nothing: '暂无班干部信息',
    needs: ['cadres'],
    icon: 'person',
    sample: rows(
      ['班长', '周若曦'],
      ['副班长', '徐浩然'],
      ['学习委员', '吴佳怡'],
      ['体育委员', '高俊杰'],
      ['劳动委员', '胡宇航'],
      ['文艺委员', '宋雨欣'],
      ['纪律委员', '梁博文'],
    ),
  },
  quote: {
    label: '每日寄语',
    enabled: false,
    box: { w: 0.25, h: 0.22, shape: '横向内容区' },
    data: '寄语',
    nothing: '暂无每日寄语',
    icon: 'feather',
    sample: rows(['', '不积跬步，无以至千里。']),
  },
  teacherMessage: {
    label: '班主任寄语',
    enabled: true,
    box: { w: 0.5, h: 0.18, shape: '横长条' },
    data: '班主任寄语',
    nothing: '暂无班主任寄语',
    needs: ['teacherMessage'],
    sample: rows(['', '天气转凉，请大家及时添衣，课间多喝热水。']),
  },
  bigText: {
    label: '桌面大字',
    enabled: false,
    box: { w: 0.64, h: 0.36, shape: '大字展示区' },
  },
  safety: {
    label: '每日安全（每2分钟轮播）',
    enabled: true,
    box: { w: 0.988, h: 0.16, shape: '横长条' },
    needs: ['safety'],
    sample: rows(['', '课间不追逐打闹，上下楼梯靠右慢行。']),
  },
} satisfies Readonly<Record<string, Card>>

export type ModuleId = keyof typeof TABLE
export type CanvasModuleId = Exclude<ModuleId, 'seats'>
export type PagedModuleId = Exclude<CanvasModuleId, 'clock' | 'weather' | 'countdown' | 'bigText'>
export type SideModuleId = (typeof SIDE_MODULES)[number]

export const CARDS: Readonly<Record<ModuleId, Card>> = TABLE
const IDS = Object.keys(TABLE) as ModuleId[]

/** What the wallpaper can show. Every list of modules keeps this order. */
export const MODULES = IDS.map((id) => ({ id, label: CARDS[id].label, enabled: CARDS[id].enabled }))

/** A module's name alone, where there is no room for more. */
export const moduleName = (id: ModuleId): string => CARDS[id].label.replace(/（.*/, '')

/** The small cards beside the main content. */
export const SIDE_MODULES = ['duty', 'praise', 'checkins', 'reading', 'groups', 'birthdays', 'cadres', 'quote'] as const

/** The modules that stand in the header, unless the teacher laid out the wallpaper. */
export const TOP_BAR_MODULES = ['weather', 'countdown'] as const

/** What can be placed freely; the seats lie under everything. */
export const CUSTOM_CANVAS_MODULES = IDS.filter((id): id is CanvasModuleId => id !== 'seats')

const ONE_PAGE: readonly ModuleId[] = ['clock', 'weather', 'countdown', 'bigText']
export const PAGED_MODULES = CUSTOM_CANVAS_MODULES.filter((id): id is PagedModuleId => !ONE_PAGE.includes(id))
