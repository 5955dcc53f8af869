import { ref } from 'lit-html/directives/ref.js'
import { LONGEST_IN_TEXT, renderDesktopQuestionText } from '../../question-text/kit/question-text'
import { previewText } from '../shared/question-library'

/** Fills an element of a list with the beginning of a question. Draw the list again at `desktop-question-math-ready`. */
export const questionPreview = (text: string) => {
  const beginning = previewText(text).slice(0, 2 * LONGEST_IN_TEXT)
  return ref((place) => place && renderDesktopQuestionText(place, beginning))
}
