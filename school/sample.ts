// One believable school, small enough to know by heart. All people are made up. What only one feature needs lies in that feature's file.

export const DAY = 86_400_000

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
  /** Seat numbers that are not the pupil's place in the register, by that place: doubled ones, and empty ones. */
  seatNumbers?: Record<number, string>
}

export const SCHOOL = { id: 12, name: '实验小学' }

export const HEAD_TEACHER: Teacher = { id: 1001, name: '李文静', avatar: '/uploads/avatars/li.png' }

export const sampleClasses = (): [SchoolClass, ...SchoolClass[]] => [
  { id: 302, name: '三年级二班', grade: '三年级', passPhrase: '302188', pupils: PUPILS.split(' ') },
  { id: 303, name: '三年级三班', grade: '三年级', passPhrase: '303188', pupils: OTHER_PUPILS.split(' ') },
  untidyClass(),
]

/** A class as registers really have them: its own name is long, and its pupils' are doubled, spaced and dotted in many ways. */
const untidyClass = (): SchoolClass => ({
  id: 1012,
  name: '2026级高一（12）班',
  grade: '高一',
  passPhrase: '112188',
  pupils: UNTIDY_PUPILS.split(' '),
  seatNumbers: { 8: '', 10: '9' },
})

/** The sample's classes, the first as large as a class gets, and every sixth of its pupils with one of the longest names. */
export function fullClasses(): ReturnType<typeof sampleClasses> {
  const [first, ...others] = sampleClasses()
  const names = [...PUPILS.split(' '), ...OTHER_PUPILS.split(' '), '贾思源', '夏知秋']
  const pupils = names.map((name, index) => (index % 6 === 0 && LONG_NAMES.split(' ')[index / 6]) || name)
  return [{ ...first, pupils }, ...others]
}

/** The untidy class before the others, with so many pupils that the pages have no room to spare. */
export function fullUntidyClasses(): ReturnType<typeof sampleClasses> {
  const own = untidyClass()
  return [{ ...own, pupils: [...own.pupils, ...PUPILS.split(' ')] }, ...sampleClasses().filter(({ id }) => id !== own.id)]
}

const LONG_NAMES =
  '阿卜杜拉·买买提江 迪丽努尔·阿布都热依木 欧阳天一 古丽扎尔·艾尼瓦尔 努尔艾力·吐尔逊江 尼玛次仁 阿卜杜热合曼买买提江 ' +
  'Christopher 上官婉清 买买提艾力·吾布力卡斯木'

const PUPILS =
  '王一诺 李沐辰 张雨桐 刘子墨 陈思远 杨欣怡 赵子涵 黄梓轩 周若曦 吴佳怡 徐浩然 孙艺涵 胡宇航 朱梦琪 高俊杰 林诗涵 ' +
  '何嘉豪 郭晓彤 马天佑 罗雅静 梁博文 宋雨欣 郑凯文 谢安琪 韩明轩 唐诗雨 冯子豪 于佳琪 董浩宇 萧雅婷 程子轩 曹雨萱 ' +
  '袁泽宇 邓欣妍 许嘉懿 傅梓萱 沈亦凡 曾乐瑶 彭俊熙 吕思彤 苏睿 卢可馨 蒋承泽 蔡语嫣 欧阳天一 丁诺'

const OTHER_PUPILS = '方子昂 石悦宁 姚景行 廖诗琪 邹逸飞 熊梓晴 金书瑶 陆一鸣 郝佳宁 孔令轩 白若溪 崔浩然'

const UNTIDY_PUPILS =
  '王芳 李娜 阿不都热依木·买买提 张\u3000三 王芳（大） 阿不都热依木•买买提江 王芳 欧阳娜娜 陈静 周杰 Christopher 尼玛次仁'

export const SEATS = { rows: 6, cols: 8, aislePositions: [2, 6] }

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
