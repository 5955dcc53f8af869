import type { Connection } from '../../connection/main/connection'
import { type BackgroundFile, createBackgroundFile } from '../../desktop/main/background-file'
import { createClassFiles } from '../../desktop/main/class-files'
import type { Clock } from '../../desktop/main/clock'
import { readJson } from '../../desktop/main/files'
import { jsonPieces } from '../../desktop/main/json-in-turns'
import { assign } from '../../desktop/shared/assign'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { fields, firstText, list, number, text } from '../../desktop/shared/read'
import { escapeMarkup } from '../../question-text/shared/escape-markup'
import { LONGEST_ANSWER, LONGEST_SOLUTION, type PushedQuestionTask } from '../shared/ai-solve'
import { asText } from '../shared/pushed-question'
import type { TeacherPaper } from '../shared/teacher-paper'
import { loginOf } from './dynamic-desktop-questions'

const MOST_QUESTIONS = 200
const MOST_BYTES = 1_500_000
const KEPT_MS = 180 * 86_400_000

interface Kept {
  login: string
  savedAt: number
  paper?: TeacherPaper
  file: BackgroundFile
}

export type TeacherPaperCache = ReturnType<typeof createTeacherPaperCache>

/** The whole paper that a teacher has sent to the class last. Another login does not see it. */
export function createTeacherPaperCache({
  clock,
  folder,
  connection,
  changed,
}: {
  clock: Pick<Clock, 'now'>
  folder: string
  connection: Pick<Connection, 'classId' | 'storageKey' | 'readAuthData'>
  changed: () => void
}) {
  const { own, close } = createClassFiles({ folder, connection, open })

  function open(path: string): Kept {
    const { login, savedAt, paper } = fields(readJson(path))
    const age = clock.now() - number(savedAt)
    const kept: Kept = {
      login: text(login),
      savedAt: number(savedAt),
      paper: age >= 0 && age <= KEPT_MS ? readPaper(paper) : undefined,
      file: createBackgroundFile(path, () => {
        const { login, savedAt, paper } = kept
        return jsonPieces({ login, savedAt, paper })
      }),
    }
    return kept
  }

  function read(): TeacherPaper | undefined {
    const kept = own()
    return kept && kept.login === loginOf(connection) ? kept.paper : undefined
  }

  function put(kept: Kept, paper: TeacherPaper): void {
    assign(kept, { paper, login: loginOf(connection), savedAt: clock.now() })
    void kept.file.save()
    changed()
  }

  return {
    read,

    /** Keeps a paper from the school and returns it, if it is a valid one for this class, and newer than the one that is there. */
    receive(frame: unknown): TeacherPaper | undefined {
      const kept = own()
      const paper = readPaper(frame)
      if (!kept || !paper || asText(paper.classId) !== text(connection.classId())) return undefined
      const before = read()
      // Versions may have more digits than a number can hold.
      if (before && BigInt(text(paper.sequence)) <= BigInt(text(before.sequence))) return undefined
      put(kept, paper)
      return paper
    },

    /** Adopts an answer for this lesson, on this PC alone, until the school sends a newer version of the paper. */
    setReference({ classId, sessionId, id, answer, solution }: PushedQuestionTask & { answer: string; solution: string }): Outcome {
      const kept = own()
      const paper = read()
      if (!kept || !paper || classId !== text(connection.classId()) || text(paper.sessionId) !== text(sessionId)) {
        return failure('试卷或班级已变化')
      }
      const at = paper.questions.findIndex((question) => firstText(question, 'id') === id)
      if (at < 0) return failure('题目已变化')
      const [correctAnswer, explained] = [answer.slice(0, LONGEST_ANSWER), solution.slice(0, LONGEST_SOLUTION)]
      const answerHtml = `【课堂参考答案】${escapeMarkup(correctAnswer)}${explained && `<br>【解析】${escapeMarkup(explained)}`}`
      const answered = { ...fields(paper.questions[at]), correctAnswer, solution: explained, answerHtml }
      const next = readPaper({ ...paper, questions: paper.questions.map((question, index) => (index === at ? answered : question)) })
      if (!next) return failure('课堂答案超过本地试卷大小限制')
      put(kept, next)
      return { success: true }
    },

    /** Call at quitting. */
    close,
  }
}

function readPaper(value: unknown): TeacherPaper | undefined {
  const { type, sequence, questions } = fields(value)
  const count = list(questions).length
  const isPaper = type === 'teacher.paper.sync' && /^[1-9]\d*$/.test(text(sequence)) && count > 0 && count <= MOST_QUESTIONS
  return isPaper && Buffer.byteLength(JSON.stringify(value)) <= MOST_BYTES ? (value as TeacherPaper) : undefined
}
