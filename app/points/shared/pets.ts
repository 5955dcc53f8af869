import type { CallPupil } from '../../class-data/shared/pupils'
import { fields, first, firstText, isTrue, list, number } from '../../desktop/shared/read'

/** Makes an address of what the school says of a picture; empty for none. */
type Locate = (path: string) => string

/** A pupil's pet. It grows by the points that are spent on it. */
export type Pet = {
  studentId: string
  studentName: string
  name: string
  kind: string
  stage: number
  /** How much it has eaten. */
  food: number
  feedings: number
  pointsSpent: number
  /** Empty without one: the client then draws the pet itself. */
  picture: string
  /** Only a pet that is new or fully grown gives way to another kind. */
  canChange: boolean
}

export type PetRank = Pick<Pet, 'studentName' | 'name' | 'kind' | 'stage' | 'food' | 'picture'>
export type PetSummary = { pets: number; food: number; leveledToday: number; activeToday: number }
export type PetKind = { key: string; name: string; picture: string }
/** Stock is negative where there is no end of it. */
export type ShopItem = { id: unknown; name: string; description: string; price: number; stock: number }

export type ClassPets = { pets: Pet[]; ranking: PetRank[]; summary: PetSummary }

/** The first of the named numbers that is neither missing nor 0. */
function count(row: unknown, names: readonly string[], otherwise = 0): number {
  return names.map((name) => number(fields(row)[name])).find(Boolean) ?? otherwise
}

const PET_NAMES = ['pet_name', 'petName', 'display_name', 'displayName']

export const readPets = (rows: unknown, locate: Locate, called: CallPupil): Pet[] => list(rows).map((row) => readPet(row, locate, called))

function readPet(row: unknown, locate: Locate, called: CallPupil): Pet {
  const stage = count(row, ['pet_stage', 'petStage'], 1)
  const food = count(row, ['pet_food_points', 'petFoodPoints'])
  const feedings = count(row, ['pet_total_feed_count', 'petTotalFeedCount'])
  const pointsSpent = count(row, ['pet_total_points_consumed', 'petTotalPointsConsumed'])
  const isNew = stage <= 1 && food <= 0 && feedings <= 0 && pointsSpent <= 0
  const isGrown =
    ['is_max_level', 'isMaxLevel', 'is_graduated'].some((name) => fields(row)[name] === 1) ||
    stage >= count(row, ['max_stage', 'maxStage'], 10) ||
    food >= count(row, ['max_food_points', 'maxFoodPoints'], 100)
  const studentId = firstText(row, 'student_id', 'studentId', 'id')
  const studentName = firstText(row, 'student_name', 'studentName') || '未命名学生'
  return {
    studentId,
    studentName: called({ id: studentId, name: studentName }),
    name: firstText(row, ...PET_NAMES) || `${studentName}的宠物`,
    kind: firstText(row, 'pet_type', 'petType'),
    stage,
    food,
    feedings,
    pointsSpent,
    picture: locate(firstText(row, 'image_url')),
    canChange: isNew || isGrown,
  }
}

export const readPetRanking = (rows: unknown, locate: Locate, called: CallPupil): PetRank[] =>
  list(rows).map((row) => ({
    studentName: called({ id: firstText(row, 'student_id'), name: firstText(row, 'student_name') || '未命名学生' }),
    name: firstText(row, ...PET_NAMES) || '未命名宠物',
    kind: firstText(row, 'pet_type', 'petType'),
    stage: count(row, ['pet_stage'], 1),
    food: count(row, ['pet_food_points']),
    picture: locate(firstText(row, 'image_url')),
  }))

export function readPetSummary(summary: unknown): PetSummary {
  const said = (...names: string[]) => number(first(summary, ...names)) || 0
  return {
    pets: said('total_pets', 'totalPets', 'total_students'),
    food: said('total_food_points', 'totalFoodPoints', 'total_points_consumed'),
    leveledToday: said('leveled_today', 'leveledToday'),
    activeToday: said('active_today', 'activeToday'),
  }
}

export const readPetKinds = (rows: unknown, locate: Locate): PetKind[] =>
  list(rows)
    .map((row) => {
      const key = firstText(row, 'pet_key', 'petKey')
      return { key, name: firstText(row, 'pet_name', 'petName') || key, picture: locate(firstText(row, 'image_url')) }
    })
    .filter(({ key }) => key)

/** What the class can have for its points now. */
export const readShopItems = (rows: unknown): ShopItem[] =>
  list(rows)
    .filter((row) => isTrue(first(row, 'is_active', 'isActive') ?? 1))
    .map((row) => ({
      id: fields(row).id,
      name: firstText(row, 'name') || '未命名商品',
      description: firstText(row, 'description') || '暂无说明',
      price: count(row, ['price_points', 'pricePoints']),
      stock: number(first(row, 'stock') ?? -1) || 0,
    }))

/** How far a pet has grown, in percent. */
export const growthOf = ({ food }: Pick<Pet, 'food'>): number => Math.min(100, Math.max(0, Math.round(food)))
