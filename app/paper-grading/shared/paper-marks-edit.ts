import { between } from '../../desktop/shared/read'
import { LONGEST_QUESTION_NO, MOST_CIRCLES, MOST_MARKS, type PaperMark, type Region, WHOLE } from './paper-marks-model'

// How a teacher corrects marks: each change makes a new list.

/** What is moved: a question's box with its rings, one ring, or the box's corner. */
export interface MarkDrag {
  kind: 'box' | 'circle' | 'resize'
  mark: number
  /** The place of the ring among those of its question, if one is moved. */
  circle?: number
}

const LEAST_SIZE = 18
const LEAST_RING = 12

const moved = ([x, y, width, height]: Region, right: number, down: number): Region => [
  between(x + right, 0, WHOLE - width),
  between(y + down, 0, WHOLE - height),
  width,
  height,
]

/** Moves one part of the marks to the right and down. `marks` are those from the beginning of the drag. */
export function dragMark(marks: readonly PaperMark[], { kind, mark, circle }: MarkDrag, right: number, down: number): PaperMark[] {
  return marks.map((each, index) => {
    if (index !== mark) return each
    const [x, y, width, height] = each.box
    if (kind === 'resize') {
      const size = (length: number, start: number) => Math.max(LEAST_SIZE, Math.min(length, WHOLE - start))
      return { ...each, box: [x, y, size(width + right, x), size(height + down, y)] }
    }
    if (kind === 'circle') return { ...each, circles: each.circles.map((ring, at) => (at === circle ? moved(ring, right, down) : ring)) }
    const box = moved(each.box, right, down)
    // The rings move as far as the box itself, which stops at the edge of the photo.
    return { ...each, box, circles: each.circles.map((ring) => moved(ring, box[0] - x, box[1] - y)) }
  })
}

export const changeMark = (marks: readonly PaperMark[], at: number, change: Partial<PaperMark>): PaperMark[] =>
  marks.map((mark, index) => (index === at ? { ...mark, ...change } : mark))

/** Adds a ring where in a question the answer mostly stands. */
export function addRing(marks: readonly PaperMark[], at: number): PaperMark[] {
  const mark = marks[at]
  if (!mark || mark.circles.length >= MOST_CIRCLES) return [...marks]
  const [x, y, width, height] = mark.box
  const ring: Region = [x + 0.12 * width, y + 0.6 * height, Math.max(LEAST_RING, 0.7 * width), Math.max(LEAST_RING, 0.3 * height)]
  return changeMark(marks, at, { circles: [...mark.circles, ring] })
}

export function addBox(marks: readonly PaperMark[]): PaperMark[] {
  if (marks.length >= MOST_MARKS) return [...marks]
  const questionNo = String(marks.length + 1).slice(0, LONGEST_QUESTION_NO)
  return [...marks, { questionNo, box: [40, 40, 450, 150], verdict: 'uncertain', feedback: '', circles: [] }]
}
