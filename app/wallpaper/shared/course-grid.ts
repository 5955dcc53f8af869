import { between } from '../../desktop/shared/read'

/** The columns for `count` lessons that leave their text the largest in a box. */
export function courseGridLayout(width: number, height: number, count: number): { columns: number; fontSize: number } {
  if (!(count > 0 && width > 0 && height > 0)) return { columns: 1, fontSize: 16 }
  const gap = 5
  let best = { columns: 1, fontSize: 1 }
  for (let columns = 1; columns <= (height > width ? 1 : count); columns++) {
    const lines = Math.ceil(count / columns)
    const cellWidth = (width - (columns - 1) * gap) / columns
    const cellHeight = (height - (lines - 1) * gap) / lines
    const fontSize = Math.floor(between(Math.min((cellWidth - 12) / 5.5, (cellHeight - 8) / 2.5), 1, 32))
    if (fontSize > best.fontSize) best = { columns, fontSize }
  }
  return best
}
