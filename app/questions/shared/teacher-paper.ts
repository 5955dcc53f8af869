import { type Fields, fields, first, firstText, list, text, word } from '../../desktop/shared/read'
import { textAsMarkup } from '../../question-text/shared/markup'
import { arePrinted, type DesktopQuestion, normalizeQuestion } from './pushed-question'
import type { QuestionDisplayMode } from './question-display'

/** A whole paper as the school sends it, and as it is kept: a valid one, but nothing more is known of its fields. */
export type TeacherPaper = Fields & { readonly questions: readonly unknown[] }

/** How the window shows a paper. */
export interface PaperView {
  sessionId: string
  title: string
  /** Grade, subject and how many questions. */
  about: string
  questions: PaperQuestion[]
  canGrade: boolean
}

export interface PaperQuestion {
  /** As printed on the paper. */
  number: string
  category: string
  /** What the school's check of the paper warns of. */
  issues: string
  html: string
  answerHtml: string
}

export function paperView(paper: TeacherPaper): Omit<PaperView, 'canGrade'> {
  const { metadata, questions } = paper
  const about = [firstText(metadata, 'grade'), firstText(metadata, 'subject'), `共${questions.length}题`]
  return {
    sessionId: text(paper.sessionId),
    title: text(paper.title),
    about: about.filter(Boolean).join(' · '),
    questions: questions.map((question, index) => ({
      number: firstText(question, 'number'),
      category: firstText(fields(question).classification, 'label') || '暂未归类',
      issues: list(fields(question).issues).map(text).filter(Boolean).join('；'),
      ...written(normalizeQuestion(question, index)),
    })),
  }
}

/** A question and its answer as markup, however the school has written them. */
function written({ html, text, options, answerHtml, answer, explanation }: DesktopQuestion) {
  const choices = arePrinted(options, { html, text }) ? [] : options
  return {
    html: [html || textAsMarkup(text), ...choices.map(({ key, text, html }) => `<div>${key}．${html ?? textAsMarkup(text)}</div>`)].join(
      '',
    ),
    answerHtml: answerHtml || textAsMarkup([answer, explanation].filter(Boolean).join('\n') || '本题暂无参考答案'),
  }
}

/** The only places from which pictures of a paper come: `[, paper, SHA-256 of the bytes]`. */
export const PAPER_PICTURE = /^\/api\/v2\/teacher-papers\/assets\/(\d+)\/([0-9a-f]{64})\.(?:png|jpe?g)$/

/** Where the sender of questions, or of a paper, wants them to be seen. */
export function questionDisplayMode(push: unknown): QuestionDisplayMode {
  const wanted = first(push, 'displayMode', 'display_mode') ?? first(fields(push).settings, 'displayMode')
  return word(wanted, '', 'question_window', 'question_wallpaper')
}

/** A paper as a delivery of questions. */
export function teacherPaperQuestionPayload(paper: TeacherPaper): Fields {
  const subject = firstText(paper.metadata, 'subject')
  return {
    ...paper,
    type: 'desktop_quiz_sync',
    source: 'teacher_paper',
    deliveryId: paper.sessionId,
    settings: { ...fields(paper.settings), displayOnly: true },
    questions: paper.questions.map((question) => {
      const given = fields(question)
      return {
        ...given,
        question_type: first(given, 'questionType', 'type'),
        question_html: given.questionHtml,
        correct_answer: given.correctAnswer,
        explanation: given.solution,
        answer_html: given.answerHtml,
        subject: firstText(given.classification, 'subject') || subject,
      }
    }),
  }
}
