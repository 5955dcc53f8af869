import type { CanvasModuleId } from '../../shared/desktop-modules'

/** One line of what a module may show: a name for it, its text, and what stands at its end. */
export type SampleRow = { label?: string; text?: string; names?: readonly string[]; end?: string }

const rows = (...lines: [label: string, text?: string, end?: string][]): SampleRow[] =>
  lines.map(([label, text, end]) => ({ label, text, end }))

/** Made-up contents, as much of them as there mostly is, so that a teacher sees what fits. */
export const SAMPLES: Readonly<Record<Exclude<CanvasModuleId, 'bigText'>, readonly SampleRow[]>> = {
  clock: rows(['08:26', '11月18日 星期三'], ['实验小学', '三年级二班']),
  courses: rows(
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
  questions: rows(
    ['数学 · 单选题', '一个长方形长 8 厘米、宽 5 厘米，它的周长是多少？'],
    ['A', '13 厘米'],
    ['B', '26 厘米'],
    ['C', '40 厘米'],
    ['D', '52 厘米'],
  ),
  homework: rows(['语文', '背诵第十二课，完成生字练习'], ['数学', '练习册第 28 页'], ['英语', '听读第四单元课文']),
  missingHomework: [
    { label: '语文', names: ['王一诺', '李沐辰'] },
    { label: '数学', names: ['张雨桐', '刘子墨', '陈思远'] },
  ],
  ranking: rows(
    ['1', '周若曦', '32'],
    ['2', '王一诺', '29'],
    ['3', '吴佳怡', '27'],
    ['4', '徐浩然', '25'],
    ['5', '孙艺涵', '22'],
    ['6', '胡宇航', '20'],
    ['7', '朱梦琪', '18'],
    ['8', '高俊杰', '15'],
  ),
  schoolRanking: rows(
    ['1', '林诗涵 三年级一班', '46'],
    ['2', '何嘉豪 五年级二班', '41'],
    ['3', '周若曦 三年级二班', '32'],
    ['4', '郭晓彤 四年级三班', '30'],
    ['5', '王一诺 三年级二班', '29'],
    ['6', '马天佑 六年级一班', '28'],
  ),
  checkins: rows(['晨读打卡', '38/42'], ['口算练习', '35/42'], ['运动打卡', '30/42']),
  reading: rows(['罗雅静', '95 分', '12 分钟'], ['梁博文', '92 分', '10 分钟'], ['宋雨欣', '90 分', '9 分钟']),
  groups: rows(
    ['第一组', '组长 王一诺\n李沐辰、张雨桐、刘子墨'],
    ['第二组', '组长 陈思远\n杨欣怡、赵子涵、黄梓轩'],
    ['第三组', '组长 周若曦\n吴佳怡、徐浩然、孙艺涵'],
  ),
  notices: rows(['学校通知', '周五下午举行消防演练'], ['班级通知', '明天穿校服、带好跳绳'], ['今日待办', '收齐春游回执']),
  duty: rows(
    ['王一诺', '扫地'],
    ['李沐辰', '扫地'],
    ['张雨桐', '拖地'],
    ['刘子墨', '擦黑板'],
    ['陈思远', '倒垃圾'],
    ['杨欣怡', '擦窗台'],
    ['赵子涵', '整理图书角'],
  ),
  leaves: [
    { label: '请假', names: ['陈思远 1天', '赵子涵 2节'] },
    { label: '缺勤', names: ['何嘉豪 1节'] },
  ],
  praise: rows(['郭晓彤', '主动帮助同学整理图书角'], ['许嘉懿', '作业书写工整']),
  birthdays: rows(['今日生日', '罗雅静、傅梓萱'], ['祝福', '祝你们生日快乐，天天进步！']),
  weather: rows(['多云', '22°C'], ['深圳']),
  countdown: rows(['距期末考试', '15', '天'], ['2027.01.14 09:00']),
  cadres: rows(
    ['班长', '周若曦'],
    ['副班长', '徐浩然'],
    ['学习委员', '吴佳怡'],
    ['体育委员', '高俊杰'],
    ['劳动委员', '胡宇航'],
    ['文艺委员', '宋雨欣'],
    ['纪律委员', '梁博文'],
  ),
  quote: rows(['', '不积跬步，无以至千里。']),
  teacherMessage: rows(['', '天气转凉，请大家及时添衣，课间多喝热水。']),
  safety: rows(['', '课间不追逐打闹，上下楼梯靠右慢行。']),
}
