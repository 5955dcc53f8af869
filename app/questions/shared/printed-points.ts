/** Points as exams print them: `（12分）`, `(本题共 3 小题，每小题 2 分，满分 6 分)`, and `(5$ 分 $)` where a paper was scanned. */
const MARK = /[（(【[]([本大小题节共有满总计分每毎各空第，,；;、：:.\d\s$]*分[\s$]*)[)）】\]]/g
/** Where a part of a question begins, such as `(1)` or `①`; not in 完成(1)～(4)题. */
const PART = /(?:^|[\s。．；;，,：:？?！!])(?:[（(]\s*(?:\d{1,2}|[IVⅠ-Ⅻ]+)\s*[)）]|[①-⑳⑴-⒇])(?!\s*[~～—–-])/
/** The number of a question that stands behind other words: several questions about one text. */
const LATER_NUMBER = /\S\s*\n\s*\d+\s*[．.、]\s*$/

/**
 * What a question is worth by its own words: the points printed at its beginning, else those of its parts together. Undefined
 * where none are printed.
 */
export function printedPoints(question: string): number | undefined {
  const marks = [...question.matchAll(MARK)].flatMap(({ 1: said = '', index = 0 }) => {
    const points = pointsIn(said)
    return points ? { points, index, isLater: LATER_NUMBER.test(question.slice(0, index)) } : []
  })
  const [first] = marks
  if (!first) return undefined
  const sum = (parts: typeof marks) => parts.reduce((total, { points }) => total + points, 0)
  if (first.isLater) return sum(marks.filter(({ isLater }) => isLater))
  return first.index < (PART.exec(question)?.index ?? question.length) ? first.points : sum(marks)
}

/** All points of `共10小题，每小题1分，满分10分`, not those of each. */
function pointsIn(said: string): number {
  const [points = 0] = said
    .split(/[，,；;、：:]/)
    .filter((part) => !/[每毎各第]/.test(part))
    .map((part) => Number(/(\d+(?:\.5)?)[\s$]*分[\s$]*$/.exec(part)?.[1] ?? 0))
    .filter(Boolean)
  return points
}
