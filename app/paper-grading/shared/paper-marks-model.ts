import { fields, list } from '../../desktop/shared/read'

/**
 * Part of a photo: x, y, width and height, in thousandths of its width and of its height, whatever shape it has.
 */
export type Region = [x: number, y: number, width: number, height: number]

export type Verdict = 'correct' | 'incorrect' | 'uncertain'

/** What is said of one question on a photographed paper. */
export interface PaperMark {
  /** As it is printed there. */
  questionNo: string
  /** The whole question. */
  box: Region
  verdict: Verdict
  feedback: string
  /** Around what is wrong in it. */
  circles: Region[]
}

export const MOST_MARKS = 40
export const MOST_CIRCLES = 6
export const LONGEST_QUESTION_NO = 20
const LONGEST_FEEDBACK = 500
/** Of a photo, in each direction. */
export const WHOLE = 1000

export const VERDICT_COLOURS: Readonly<Record<Verdict, string>> = { correct: '#11c781', incorrect: '#f2635b', uncertain: '#e4af43' }

/** Tells a model how to give its marks. */
export const paperMarksPrompt =
  '同时逐题返回annotations数组，最多40题。每项{questionNo:"原题号",box:[x,y,width,height],verdict:"correct|incorrect|uncertain",' +
  'feedback:"简短依据",circles:[[x,y,width,height]]}。所有坐标均为学生原图左上角为原点的0到1000归一化坐标，box是整题范围；' +
  'circles只圈原图内具体错误作答，不要圈题干或参考答案。不要返回像素坐标或右下角坐标。先定位整题，再检查学生手写/选择作答。' +
  '不能辨认题目、答案或位置时标uncertain，不编造批改。不得覆盖原图中的已有文字。'

/** Marks as a model, a teacher or the school gives them; what cannot be drawn is left out. */
export function normalizePaperMarks(value: unknown): PaperMark[] {
  return list(value)
    .slice(0, MOST_MARKS)
    .flatMap((entry, index) => {
      const { questionNo, box, verdict, feedback, circles } = fields(entry)
      const place = region(box)
      if (!place || !isVerdict(verdict)) return []
      return {
        questionNo: String(questionNo ?? index + 1).slice(0, LONGEST_QUESTION_NO),
        box: place,
        verdict,
        feedback: String(feedback ?? '').slice(0, LONGEST_FEEDBACK),
        circles: list(circles)
          .slice(0, MOST_CIRCLES)
          .flatMap((circle) => {
            const ring = region(circle)
            return ring ? [ring] : []
          }),
      }
    })
}

const isVerdict = (value: unknown): value is Verdict => Object.keys(VERDICT_COLOURS).some((verdict) => verdict === value)

function region(value: unknown): Region | undefined {
  const numbers = list(value)
  if (numbers.length !== 4 || !numbers.every((number): number is number => Number.isFinite(number))) return undefined
  const [x, y, width, height] = numbers as Region
  if (x < 0 || y < 0 || x >= WHOLE || y >= WHOLE || width <= 0 || height <= 0) return undefined
  return [x, y, Math.min(width, WHOLE - x), Math.min(height, WHOLE - y)]
}
