import { fields, firstText, number, text } from '../../app/desktop/shared/read'
import type { Ground } from '../ground'
import { ok, refuse } from '../http'
import type { Pupil } from './pupils'

declare module '../ground' {
  interface Features {
    pets: ReturnType<typeof pets>
  }
}

const KINDS = { cat: '小猫', dog: '小狗', rabbit: '小兔', panda: '熊猫', fox: '小狐狸', chick: '小鸡', bear: '小熊', dragon: '小龙' }
const NAMES = ['团团', '豆豆', '糯米', '圆圆', '栗子', '嘟嘟', '年糕', '阿绿']
const MOST_FOOD = 100

const GOODS = [
  { id: 1, name: '免写一次抄写作业', description: '当天有效，交给课代表', price_points: 30, stock: null, is_active: 1 },
  { id: 2, name: '和好朋友同桌一天', description: '提前和班主任说好日期', price_points: 20, stock: 3, is_active: 1 },
  { id: 3, name: '卡通书签', description: '四种图案，随机一张', price_points: 5, stock: 0, is_active: 1 },
]

/** Each pupil's pet, which is fed with points, and what else pupils can get for points. */
export function pets({ byClass, pupils, routes, changed }: Ground) {
  const petsOf = byClass(({ id }) => pupils.of(id).map(petOf))
  const goodsOf = byClass(() => GOODS.map((item) => ({ ...item })))
  const exchangesOf = byClass(() => [] as { name: string; item: string }[])

  const change = (body: unknown, classId: number, apply: (pet: ReturnType<typeof petOf>) => void) => {
    const pet = petsOf(classId).find(({ student_id }) => String(student_id) === firstText(body, 'studentId'))
    if (!pet) return refuse(404, '没有这位同学的宠物')
    apply(pet)
    changed()
    return ok(pet)
  }

  routes({
    'GET /api/v2/student-pets/meta': () => ok(Object.entries(KINDS).map(([pet_key, pet_name]) => ({ pet_key, pet_name }))),
    'GET /api/v2/student-pets/class/:classId': ({ classId }) => ok(petsOf(classId)),
    'GET /api/v2/student-pets/ranking/:classId': ({ classId, query }) => {
      const all = petsOf(classId)
      return ok({
        ranking: [...all].sort((one, other) => other.pet_food_points - one.pet_food_points).slice(0, Number(query.get('limit'))),
        summary: {
          total_pets: all.length,
          total_food_points: all.reduce((sum, pet) => sum + pet.pet_food_points, 0),
          leveled_today: 3,
          active_today: 12,
        },
      })
    },
    'POST /api/v2/student-pets/feed': ({ body, classId }) => {
      const points = number(fields(body).points)
      if (!(points > 0)) return refuse(400, '喂养积分无效')
      return change(body, classId, (pet) => {
        pet.pet_food_points = Math.min(MOST_FOOD, pet.pet_food_points + points)
        pet.pet_stage = stageOf(pet.pet_food_points)
        pet.pet_total_feed_count += 1
        pet.pet_total_points_consumed += points
      })
    },
    'POST /api/v2/student-pets/rename': ({ body, classId }) =>
      change(body, classId, (pet) => {
        pet.pet_name = firstText(body, 'petName')
      }),
    'POST /api/v2/student-pets/change-pet': ({ body, classId }) =>
      change(body, classId, (pet) => {
        Object.assign(pet, newPet(firstText(body, 'petType'), firstText(body, 'petName')))
      }),
    'GET /api/v2/student-shop/class/:classId': ({ classId }) => ok(goodsOf(classId)),
    'POST /api/v2/student-shop/exchange': ({ body, classId }) => {
      const item = goodsOf(classId).find(({ id }) => id === fields(body).item_id)
      const pupil = pupils.of(classId).find(({ id }) => String(id) === firstText(body, 'student_id'))
      if (!item || !pupil) return refuse(404, '没有这件商品')
      if (item.stock === 0) return refuse(409, '已经换完了')
      if (item.stock) item.stock -= 1
      exchangesOf(classId).unshift({ name: pupil.name, item: item.name })
      changed()
      return ok()
    },
  })

  return {
    onDesk: (classId: number) => ({ exchanges: exchangesOf(classId) }),
  }
}

const stageOf = (food: number) => Math.min(10, 1 + Math.floor(food / 10))

const newPet = (pet_type: string, pet_name: string) => ({
  pet_type,
  pet_name,
  pet_stage: 1,
  pet_food_points: 0,
  pet_total_feed_count: 0,
  pet_total_points_consumed: 0,
})

/** A pupil's pet; by place in the class some are new and some have grown. */
function petOf({ id, name }: Pupil, index: number) {
  const kinds = Object.keys(KINDS)
  const food = index % 9 === 0 ? 0 : (index * 17) % (MOST_FOOD + 1)
  return {
    student_id: id,
    student_name: name,
    ...newPet(text(kinds[(index * 5) % kinds.length]), text(NAMES[(index * 5) % NAMES.length])),
    pet_food_points: food,
    pet_stage: stageOf(food),
    pet_total_feed_count: Math.ceil(food / 4),
    pet_total_points_consumed: food,
  }
}
