import { fields } from '../../desktop/shared/read'
import { setting } from '../../desktop/shared/setting'

/** The code of each class that was logged in here, by which its answer devices know it. */
export const quizClassCodes = setting('wirelessQuizClassCodes', (stored) =>
  Object.fromEntries(Object.entries(fields(stored)).filter((entry): entry is [string, string] => /^[0-9a-f]{24}$/.test(String(entry[1])))),
)

/** Where people have dragged what stands above slides, on each display. */
export const presentationPositions = setting('wirelessPresentationPositions', fields)
