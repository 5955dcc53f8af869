import { PassThrough, Readable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { type Fields, fields, list, text } from '../../app/desktop/shared/read'
import type { Ground } from '../ground'
import { type Reply, refuse } from '../http'
import type { ANSWERS } from '../model-answers'

declare module '../ground' {
  interface Features {
    models: ReturnType<typeof models>
  }
}

// This answer is the same for every question, and says so, lest anybody takes it for a real one.
const SOLUTION = {
  answer: '$\\frac{3}{8}$',
  solution:
    '示例解答：接上学校自己的模型，才会真正解题。\n1. 把整张纸平均分成 $8$ 份，每份是它的 $\\frac{1}{8}$。\n2. 涂色的有 $3$ 份，就是 $3$ 个 $\\frac{1}{8}$，也就是 $\\frac{3}{8}$。',
  uncertain: false,
}

const LESSON = `示例回答：接上学校自己的模型，才会回答真正的问题。

这道题问的是**分数的意义**，我们一步一步来看。

1. **平均分：**把整张纸平均分成 $8$ 份，每份是它的 $\\frac{1}{8}$。
2. **数一数：**涂色的有 $3$ 份，就是 $3$ 个 $\\frac{1}{8}$。
3. **写出来：**$$3 \\times \\frac{1}{8} = \\frac{3}{8}$$

| 份数 | 占整张纸的 |
| --- | --- |
| $1$ 份 | $\\frac{1}{8}$ |
| $3$ 份 | $\\frac{3}{8}$ |

所以涂色部分是整张纸的 $\\frac{3}{8}$。想一想：没有涂色的部分是几分之几？

（示例回答，与问题无关。）`

/** A line of a streamed answer. */
export const eventLine = (event: object) => `data: ${JSON.stringify(event)}\n\n`
const wordsLine = (content: string) => eventLine({ choices: [{ delta: { content } }] })

/** Models answer through the school. This one knows a single answer, but gives it in every way that real ones do. */
export function models({ routes, changed }: Ground) {
  const judges = new Map<string, (asked: Fields) => Reply | Promise<Reply>>()
  let way: keyof typeof ANSWERS = 'json'
  let dictated: { line: PassThrough; ask: (question: unknown) => void } | undefined

  /** Answers as models do: a few letters at a time, in pieces that may end anywhere. */
  async function* speak(): AsyncGenerator<Buffer> {
    yield Buffer.from(eventLine({ status: '正在查找资料' }))
    await wait(300)
    yield Buffer.from(eventLine({ status: 'tool_calling', tool: '题库检索', choices: [{ delta: {} }] }))
    await wait(300)
    if (way === 'silent') return yield Buffer.from('data: [DONE]\n\n')
    const letters = [...LESSON]
    for (let at = 0; at < letters.length; at += 3) {
      const bytes = Buffer.from(wordsLine(letters.slice(at, at + 3).join('')))
      const middle = bytes.lastIndexOf('"') - 1
      yield bytes.subarray(0, middle)
      yield bytes.subarray(middle)
      await wait(15)
      if (at < letters.length / 2) continue
      if (way === 'cut') throw new Error('The line is cut')
      if (way === 'fails') return yield Buffer.from(eventLine({ error: '模型服务网络超时，请稍后再试' }))
    }
    yield Buffer.from('data: [DONE]\n\n')
  }

  function stream(question: unknown): Reply {
    if (!dictated) return { stream: Readable.from(speak()) }
    const { line, ask } = dictated
    dictated = undefined
    ask(question)
    return { stream: line }
  }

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
    'GET /api/v2/ai-providers/active': () => ({
      body: {
        success: true,
        data: [
          {
            provider_name: 'shuangyu',
            display_name: '学校模型',
            has_key: true,
            models: ['shuangyu-math', { id: 'glm-4v-school', name: '看图讲题' }, { id: 'shuangyu-old', enabled: false }],
          },
          { provider_name: 'tushu', display_name: '图书馆模型', has_key: false, models: [{ id: 'kimi-tushu', name: '图书问答' }] },
          { provider_name: 'yunduan', display_name: '云端模型' },
        ],
      },
    }),
    'POST /api/v2/ai-assistant/chat': ({ body }) => {
      const judge = judges.get(text(fields(body).scope))
      if (judge) return judge(fields(body))
      const json = JSON.stringify(SOLUTION)
      if (!list(fields(body).messages).length || !text(fields(body).model)) return refuse(400, '没有收到问题')
      if (way === 'refuses') return refuse(429, '今天的解题次数用完了，请明天再试')
      // Longer than anybody waits.
      if (way === 'late') return new Promise(() => {})
      if (fields(body).stream === true) return stream(body)
      const said = {
        json,
        fence: `\`\`\`json\n${json}\n\`\`\``,
        words: '示例解答：涂色部分是整张纸的 $\\frac{3}{8}$：一共 8 份，涂了 3 份。',
      }
      const content = way in said ? said[way as keyof typeof said] : ''
      return { body: { success: true, content, model: text(fields(body).model) } }
    },
    'POST /api/v2/ai-assistant/upload-document': ({ body }) => {
      const form = Buffer.isBuffer(body) ? body.toString() : ''
      const filename = /filename="([^"]+)"/.exec(form)?.[1]
      if (!filename) return refuse(400, '没有收到文件')
      if (!/\.(pdf|docx?|xlsx?|txt|csv)$/i.test(filename)) return refuse(415, '这种文件暂时不能解读')
      return { body: { success: true, filename, file_id: `document-${form.length}-${way}` } }
    },
  })

  return {
    onDesk: () => way,
    /** Lets another feature answer, in place of the model, what is asked with this scope. */
    judge: (scope: string, answer: (asked: Fields) => Reply | Promise<Reply>) => void judges.set(scope, answer),
    /** Chooses how the model answers from the next question on. */
    answer(next: keyof typeof ANSWERS) {
      way = next
      changed()
    },
    /** Lets a test be the model that answers the next question, as slowly as it likes. */
    dictate() {
      const line = new PassThrough()
      const asked = new Promise<unknown>((ask) => {
        dictated = { line, ask }
      })
      return {
        /** The question, once it is there. */
        asked,
        say: (words: string) => void line.write(wordsLine(words)),
        send: (bytes: string | Buffer) => void line.write(bytes),
        end: () => void line.end('data: [DONE]\n\n'),
        cut: () => void line.destroy(new Error('The line is cut')),
        /** Settles once the client has hung up. */
        left: new Promise<void>((resolve) => line.once('close', resolve)),
      }
    },
  }
}
