/** The subjects that most homework is for. */
export const COMMON_SUBJECTS = ['语文', '数学', '英语', '物理', '化学', '生物', '政治', '历史', '地理'] as const

/** The subjects with which the list for receipts begins. */
export const PRIMARY_SUBJECTS = ['语文', '数学', '英语', '道德与法治', '科学', '物理', '化学', '生物', '历史', '地理', '政治'] as const

export const HOMEWORK_SUBJECTS: readonly string[] = (
  '语文 数学 英语 道德与法治 科学 体育与健康 音乐 美术 信息科技 信息技术 劳动 综合实践 书法 心理健康 班会 物理 化学 生物 生物学 ' +
  '历史 地理 政治 思想政治 历史与社会 通用技术 技术 劳动技术 艺术 研究性学习 安全教育 传统文化 地方课程 校本课程 阅读 写字 ' +
  '日语 俄语 德语 法语 西班牙语 选修 社团活动 其他'
).split(' ')

export const isCommon = (subject: string) => (COMMON_SUBJECTS as readonly string[]).includes(subject)

export const OTHER_SUBJECTS = HOMEWORK_SUBJECTS.filter((subject) => !isCommon(subject))
