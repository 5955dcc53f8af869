import { type Fields, firstText, text } from '../../desktop/shared/read'

/** A frame may have been meant for the class that this PC had before. One that names none is for whoever gets it. */
export function isForOtherClass(frame: Fields, classId: unknown): boolean {
  const named = firstText(frame, 'targetClass', 'classId')
  return named !== '' && named !== text(classId)
}
