import type { ListId } from '../../shared/module-rows'
import type { Shape } from './card-copy'
import type { CardLists } from './card-lists'
import { evenly, stacked } from './card-pages'
import { shown } from './shown'
import { COMPACT, heightLimit, type Space } from './wide-column'

// How the lessons stand at the right, and the names of those who are away below them.

type RailCard = { id: ListId; height: number; shape: Shape }

const TYPE_SIZES = [4 / 3, 1.2, 1.1]

/** All lessons stay in view as long as each group keeps a line of names. */
export function arrangeRail(lists: CardLists, space: Space): RailCard[] {
  const { courses, leaves } = shown.layout.visible
  const { height, gap } = space
  const width = COMPACT.width * space.unit
  const names = lists.natural('leaves', { width })
  const wanted = leaves ? names.height : 0
  const below = (most: number): RailCard[] => (leaves ? [cardOfNames(lists, width, most)] : [])
  if (!courses) return below(heightLimit('leaves', space))

  const budget = height - (leaves ? gap : 0)
  const least = leaves ? names.frame + stacked(names.least, names.gap) : 0
  const limit = leaves ? heightLimit('courses', space) : budget
  const shape = chooseLessons(lists, width, Math.min(limit, budget - wanted), Math.min(limit, budget - least))
  const preferred = Math.max(least, Math.min(wanted, 0.45 * height))
  const room = budget - Math.max(least, Math.min(preferred, budget - lists.natural('courses', shape).height))
  const lessons = heightOfLessons(lists, shape, Math.min(room, limit))
  return [{ id: 'courses', height: lessons, shape }, ...below(budget - lessons)]
}

/** Names are drawn large enough for the last row, where there is room. */
function cardOfNames(lists: CardLists, width: number, most: number): RailCard {
  const shapes = TYPE_SIZES.map((growth) => ({ width, growth }))
  const heightOf = (shape: Shape) => lists.natural('leaves', shape).height
  const shape = shapes.find((larger) => heightOf(larger) <= most) ?? { width }
  return { id: 'leaves', height: Math.min(heightOf(shape), most), shape }
}

/**
 * Every lesson is as large as the one that is on, where all names have room beside that. The lessons stand closer
 * together before some of them go out of view.
 */
function chooseLessons(lists: CardLists, width: number, room: number, most: number): Shape {
  const fits = (shape: Shape) => lists.natural('courses', shape).height <= (shape.form === 'large' ? room : most)
  const shapes = (['large', 'small'] as const).map((form) => ({ width, form }))
  return shapes.find(fits) ?? { width, form: 'tight' }
}

/** Lessons that take several pages are spread evenly over them. The highest page sets the height. */
function heightOfLessons(lists: CardLists, shape: Shape, most: number): number {
  const { height, frame, rows, gap } = lists.natural('courses', shape)
  const heights = rows.map((_, index) => frame + Math.max(...evenly(rows, index + 1).map((page) => stacked(page, gap))))
  return Math.min(most, heights.find((highest) => highest <= most) ?? height)
}
