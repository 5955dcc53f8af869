import { refuse } from '../../../desktop/shared/outcome'
import type { TeacherCommand } from '../../shared/channels'
import { textOf } from '../failure'
import type { QuizConsole } from './quiz-console'
import type { Call } from './quiz-requests'

/** Does what a teacher's phone orders, one thing at a time, and says how it went: the phone has no view of this page. */
export function createTeacherCommands({ quiz, call, showStatistics }: { quiz: QuizConsole; call: Call; showStatistics: () => void }) {
  const orders = new Map<TeacherCommand['action'], () => unknown>([
    ['quiz.start', quiz.start],
    ['quiz.stop', quiz.stop],
    ['quiz.next', () => quiz.move(1)],
    ['quiz.previous', () => quiz.move(-1)],
    ['quiz.statistics', showStatistics],
  ])
  let isBusy = false

  async function obey({ action, scopeKey }: TeacherCommand): Promise<void> {
    if (isBusy) refuse('正在处理上一条教师指令')
    isBusy = true
    try {
      await quiz.orderFor(scopeKey, async () => {
        const run = orders.get(action) ?? refuse('不支持的教师指令')
        await run()
      })
    } finally {
      isBusy = false
    }
  }

  return async (command: TeacherCommand): Promise<void> => {
    const { requestId } = command
    const result = await obey(command).then(
      () => ({ requestId, success: true }),
      (error) => ({ requestId, success: false, message: textOf(error) }),
    )
    await call('remote-result', result).catch((error) => console.warn('[quiz] phone not told:', error))
  }
}
