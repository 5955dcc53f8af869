import { type Fields, fields } from '../../desktop/shared/read'
import type { Wallpaper } from '../../wallpaper/main'
import { questionDisplayMode, teacherPaperQuestionPayload } from '../shared/teacher-paper'
import type { DesktopQuestionService } from './dynamic-desktop-questions'
import type { QuestionWindow } from './question-window'
import type { QuizCentre } from './questions'
import type { TeacherPaperCache } from './teacher-paper-cache'
import type { TeacherPaperWindow } from './teacher-paper-window'

export interface RoutingNeeds {
  questions: Pick<DesktopQuestionService, 'controls' | 'receive'>
  window: Pick<QuestionWindow, 'isWanted' | 'open' | 'close'>
  paper: Pick<TeacherPaperCache, 'receive'>
  paperWindow: Pick<TeacherPaperWindow, 'open' | 'close'>
  wallpaper: Pick<Wallpaper, 'showModule' | 'shows'>
}

/** Brings what teachers push to where they want it to be seen. */
export function createQuestionRouting({ questions, window, paper, paperWindow, wallpaper }: RoutingNeeds) {
  let quizCentre: QuizCentre | undefined

  /**
   * Whether a push is new. What the school repeats when the client starts is only made ready: it joins no display, and opens no
   * window in front of the class.
   */
  const isNews = (push: Fields) => push.initial !== true
  const receive = (push: Fields) => questions.receive(push, { appendToDisplay: isNews(push) && window.isWanted() })

  function display(push: Fields, mode: string): void {
    if (mode === 'question_wallpaper') void onWallpaper(isNews(push))
    else window.open({ show: isNews(push) })
  }

  async function onWallpaper(show: boolean): Promise<void> {
    window.close()
    const isThere = await wallpaper.showModule('questions').catch((error) => console.warn('[questions] wallpaper failed:', error))
    // Something else may be on view by now.
    if (isThere || questions.controls().displayMode !== 'question_wallpaper') return
    console.warn('[questions] wallpaper unavailable; opening the question page')
    window.open({ show })
  }

  return {
    takeQuizzes(centre: QuizCentre): void {
      quizCentre = centre
    },

    paper(frame: Fields): void {
      const taken = paper.receive(frame)
      if (!taken) return
      const mode = questionDisplayMode(taken)
      if (mode && receive(teacherPaperQuestionPayload(taken))) display(taken, mode)
      else paperWindow.open({ show: isNews(taken) })
    },

    quiz(push: Fields): void {
      const { type, settings } = push
      const isSync = type === 'desktop_quiz_sync'
      const isAbout = type === 'desktop_quiz_answer' || type === 'desktop_quiz_end'
      const mode = questionDisplayMode(push) || (isAbout ? questions.controls().displayMode : '')
      const isTaken = receive(push)
      const isOnlyShown = isSync && fields(settings).displayOnly !== false
      // A teacher who ends everything, rather than a certain quiz, wants the screen free.
      if (type === 'desktop_quiz_end' && isTaken && !push.sessionId && !push.deliveryId) paperWindow.close()
      const wantsQuizCentre = !isAbout && (!isOnlyShown || !wallpaper.shows('questions'))
      // The quiz centre gets the answers and the end of its quiz, even if something else has been pushed since.
      if (isAbout && quizCentre?.isOpen()) quizCentre.hear(push, { open: false })
      else if (!isTaken || isAbout) return
      else if (mode && isOnlyShown) display(push, mode)
      else if (quizCentre && (wantsQuizCentre || quizCentre.isOpen())) quizCentre.hear(push, { open: wantsQuizCentre })
      else if (!quizCentre && isOnlyShown && wantsQuizCentre) window.open({ show: isNews(push) })
    },
  }
}
