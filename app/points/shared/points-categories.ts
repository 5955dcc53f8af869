import { first, firstText, list } from '../../desktop/shared/read'

export type PointsOperation = 'add' | 'deduct'

/** What points are given and taken for. */
export type PointsCategory = { name: string; reasons: Readonly<Record<PointsOperation, readonly string[]>> }

const category = (name: string, add: string, deduct: string): PointsCategory => ({
  name,
  reasons: { add: add.split(' '), deduct: deduct.split(' ') },
})

export const DEFAULT_POINTS_CATEGORIES: readonly PointsCategory[] = [
  category('学习表现', '课堂发言 回答正确 作业优秀 成绩进步 主动学习 学习创新', '未交作业 作业质量差 成绩退步 不认真听讲 抄袭作业'),
  category('学习态度', '认真听讲 积极提问 课前预习 课后复习 主动答疑 学习刻苦', '上课睡觉 不交作业 态度不端 敷衍了事 拒绝学习'),
  category('品德表现', '助人为乐 拾金不昧 尊敬师长 团结同学 诚实守信 有礼貌', '不尊重他人 欺负同学 说谎欺骗 偷窃行为 辱骂他人'),
  category('纪律表现', '遵守纪律 按时到校 维护秩序 自律自觉 服从管理', '迟到早退 扰乱课堂 打架斗殴 违反校规 顶撞老师 旷课'),
  category('劳动表现', '值日认真 主动打扫 爱护公物 保持卫生 积极劳动', '逃避值日 损坏公物 卫生不合格 不爱劳动 破坏环境'),
  category('其他', '特殊表扬 突出贡献 集体荣誉 其他优秀表现', '特殊违纪 其他不良行为'),
]

/** The categories and reasons that a teacher has written. */
export type PointsTemplate = { name: string; categories: readonly PointsCategory[] }

export function readPointsTemplate(template: unknown): PointsTemplate {
  const categories = new Map<string, Record<PointsOperation, Set<string>>>()
  for (const item of list(first(template, 'items'))) {
    const reason = firstText(item, 'itemName', 'item_name')
    const operation = firstText(item, 'itemType', 'item_type')
    if (!reason || (operation !== 'add' && operation !== 'deduct')) continue
    const name = firstText(item, 'category') || '其他'
    const reasons = categories.get(name) ?? { add: new Set(), deduct: new Set() }
    reasons[operation].add(reason)
    categories.set(name, reasons)
  }
  return {
    name: firstText(template, 'templateName', 'template_name') || '自定义模板',
    categories: [...categories].map(([name, { add, deduct }]) => ({ name, reasons: { add: [...add], deduct: [...deduct] } })),
  }
}

const MOST_POINTS = 100

/** The whole number that an entry begins with, within what can be given at once; 1 when it begins with none. */
export function pointsValue(entry: string): number {
  const value = Number.parseInt(entry, 10)
  return Number.isNaN(value) ? 1 : Math.min(MOST_POINTS, Math.max(1, value))
}
