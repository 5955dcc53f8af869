import { type Fields, firstText, text } from '../../desktop/shared/read'

/** Whether a frame is for another class, such as the one that this PC had before. A frame that names no class is for whoever gets it. */
export function isForOtherClass(frame: Fields, classId: unknown): boolean {
  const named = firstText(frame, 'targetClass', 'classId')
  return named !== '' && named !== text(classId)
}
