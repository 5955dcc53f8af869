import { fields, list, text } from '../../app/desktop/shared/read'
import type { Ground } from '../ground'
import { refuse } from '../http'

declare module '../ground' {
  interface Features {
    models: ReturnType<typeof models>
  }
}

/** How the school's model answers a question that it is to solve. */
export const ANSWERS = {
  json: '按要求回答',
  fence: '放在代码框里',
  words: '用大白话',
  late: '想得太久',
  refuses: '不肯回答',
} as const

const SOLUTION = {
  answer: '$\\frac{3}{8}$',
  solution:
    '1. 把整张纸平均分成 $8$ 份，每份是它的 $\\frac{1}{8}$。\n2. 涂色的有 $3$ 份，就是 $3$ 个 $\\frac{1}{8}$，也就是 $\\frac{3}{8}$。',
  uncertain: false,
}

/** Models answer through the school. This one knows a single answer, but gives it in every way that real ones do. */
export function models({ routes, changed }: Ground) {
  let way: keyof typeof ANSWERS = 'json'

  routes({
    'GET /api/v2/ai-assistant/models': () => ({
      body: {
        success: true,
        data: [
          { displayName: '学校模型', providerRef: 'platform:1', models: [{ id: 'shuangyu-math', supportsImages: true }, 'shuangyu-small'] },
          { displayName: '李老师的模型', providerRef: 'personal:7', models: [{ id: 'tushu-vision' }] },
        ],
      },
    }),
    'POST /api/v2/ai-assistant/chat': ({ body }) => {
      const json = JSON.stringify(SOLUTION)
      if (!list(fields(body).messages).length || !text(fields(body).model)) return refuse(400, '没有收到问题')
      if (way === 'refuses') return refuse(429, '今天的解题次数用完了，请明天再试')
      // Longer than anybody waits.
      if (way === 'late') return new Promise(() => {})
      const content = { json, fence: `\`\`\`json\n${json}\n\`\`\``, words: '涂色部分是整张纸的 $\\frac{3}{8}$：一共 8 份，涂了 3 份。' }[
        way
      ]
      return { body: { success: true, content, model: text(fields(body).model) } }
    },
  })

  return {
    onDesk: () => way,
    /** From the next question on. */
    answer(next: keyof typeof ANSWERS) {
      way = next
      changed()
    },
  }
}
