// One believable school, small enough to know by heart. All people are made up.

export interface Teacher {
  id: number
  name: string
  avatar: string
}

export interface SchoolClass {
  id: number
  name: string
  grade: string
  /** What is typed on the classroom's keypad. */
  passPhrase: string
  pupils: string[]
}

export const SCHOOL = { id: 12, name: '实验小学' }

export const HEAD_TEACHER: Teacher = { id: 1001, name: '李文静', avatar: '/uploads/avatars/li.png' }

export const sampleClasses = (): [SchoolClass, ...SchoolClass[]] => [
  { id: 302, name: '三年级二班', grade: '三年级', passPhrase: '302188', pupils: PUPILS.split(' ') },
  { id: 303, name: '三年级三班', grade: '三年级', passPhrase: '303188', pupils: OTHER_PUPILS.split(' ') },
]

const PUPILS =
  '王一诺 李沐辰 张雨桐 刘子墨 陈思远 杨欣怡 赵子涵 黄梓轩 周若曦 吴佳怡 徐浩然 孙艺涵 胡宇航 朱梦琪 高俊杰 林诗涵 ' +
  '何嘉豪 郭晓彤 马天佑 罗雅静 梁博文 宋雨欣 郑凯文 谢安琪 韩明轩 唐诗雨 冯子豪 于佳琪 董浩宇 萧雅婷 程子轩 曹雨萱 ' +
  '袁泽宇 邓欣妍 许嘉懿 傅梓萱 沈亦凡 曾乐瑶 彭俊熙 吕思彤 苏睿 卢可馨 蒋承泽 蔡语嫣 欧阳天一 丁诺'

const OTHER_PUPILS = '方子昂 石悦宁 姚景行 廖诗琪 邹逸飞 熊梓晴 金书瑶 陆一鸣 郝佳宁 孔令轩 白若溪 崔浩然'

export const SEATS = { rows: 6, cols: 8, aislePositions: [2, 6] }

/** Name, begin, end; lessons are what has a number. */
export const BELLS = [
  ['早读', '08:00', '08:20'],
  ['第一节', '08:30', '09:10'],
  ['第二节', '09:20', '10:00'],
  ['大课间', '10:00', '10:30'],
  ['第三节', '10:30', '11:10'],
  ['第四节', '11:20', '12:00'],
  ['午休', '12:00', '13:50'],
  ['第五节', '14:00', '14:40'],
  ['第六节', '14:50', '15:30'],
  ['课后服务', '15:40', '16:40'],
] as const

/** Monday to Friday, first to sixth lesson; `/` parts odd and even weeks. */
export const TIMETABLE = [
  ['语文', '数学', '英语', '体育', '美术', '班会'],
  ['数学', '语文', '科学', '音乐', '道德与法治', '体育'],
  ['语文', '数学', '英语', '信息科技', '书法/阅读', '劳动'],
  ['数学', '英语', '语文', '体育', '科学', '美术'],
  ['语文', '语文', '数学', '音乐', '综合实践', '心理健康/安全教育'],
]

export const DUTY_AREAS = ['黑板与讲台', '扫地', '拖地', '门窗与电源', '图书角']

export const CADRES = [
  ['班长', '协助老师管理班级日常，主持班会'],
  ['副班长', '检查课前准备，记录考勤'],
  ['学习委员', '收发作业，组织晨读'],
  ['劳动委员', '安排并检查值日'],
  ['体育委员', '整队，带领课间操'],
  ['文艺委员', '组织黑板报和文艺活动'],
  ['生活委员', '关心同学午餐与饮水'],
] as const

export const HOMEWORK = [
  ['语文', '抄写第 12 课生字词，每个写两遍；朗读课文并请家长签字。'],
  ['数学', '练习册第 34 页第 1 至 6 题，应用题写出完整步骤。'],
  ['英语', '听读 Unit 5 单词三遍，背诵对话。'],
] as const

export const TODOS = [
  ['交春游回执', '请组长收齐本组回执，放学前交到讲台。'],
  ['更换图书角图书', '每人带一本课外书，读完的带回家。'],
] as const

export const NOTICES = [
  ['眼保健操检查', '今天上午第二节课后检查眼保健操，请大家认真做操。'],
  ['流感季节提醒', '课间请开窗通风，饭前便后洗手，不舒服及时告诉老师。'],
] as const

export const SAFETY = {
  title: '上下楼梯靠右走',
  content: '课间上下楼梯请靠右慢行，不追逐、不推挤；放学排队走，看清脚下台阶。',
  safetyCategoryLabel: '校园安全',
}

export const HEAD_TEACHER_MESSAGE = {
  title: '给三年级的你们',
  content: '这一周大家的书写进步很大。认真写好每一个字，就是在认真对待每一天。',
  categoryLabel: '班级寄语',
}
