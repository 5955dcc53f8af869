import type { ClassData } from '../../class-data/main'
import type { Connection } from '../../connection/main/connection'
import type { Channels, Sender } from '../../desktop/main/channels'
import { fields, firstText } from '../../desktop/shared/read'
import type { PetAction } from '../shared/channels'
import { readPetKinds, readPetRanking, readPetSummary, readPets, readShopItems } from '../shared/pets'
import type { ReadForClass } from './class-reader'

const RANKED_PETS = 10

const ACTIONS = new Map<unknown, string>([
  ['feed', '/student-pets/feed'],
  ['rename', '/student-pets/rename'],
  ['change-pet', '/student-pets/change-pet'],
  ['exchange', '/student-shop/exchange'],
] satisfies [PetAction['action'], string][])

/** The class's pets and its shop. All of it lies at the school; pages see it and say what is to be done. */
export function petChannels({
  channels,
  isPointsPage,
  connection,
  classData,
  readForClass,
}: {
  channels: Channels
  isPointsPage: Sender
  connection: Connection
  classData: Pick<ClassData, 'called'>
  readForClass: ReadForClass
}): void {
  const locate = connection.server.resolveServerUrl

  channels.answer('get-student-pets', isPointsPage, async (wanted) => {
    const failed = '宠物积分加载失败'
    const [pets, ranked] = await Promise.all([
      readForClass(wanted, { path: (id) => `/student-pets/class/${id}`, failed }, (data) => readPets(data, locate, classData.called())),
      readForClass(wanted, { path: (id) => `/student-pets/ranking/${id}`, query: { limit: RANKED_PETS }, failed }, (data) => ({
        ranking: readPetRanking(fields(data).ranking, locate, classData.called()),
        summary: readPetSummary(fields(data).summary),
      })),
    ])
    if (!pets.success) return pets
    return ranked.success ? { success: true, data: { pets: pets.data, ...ranked.data } } : ranked
  })
  channels.answer('get-pet-kinds', isPointsPage, (wanted) =>
    readForClass(wanted, { path: () => '/student-pets/meta' }, (data) => readPetKinds(data, locate)),
  )
  channels.answer('get-class-shop', isPointsPage, (wanted) =>
    readForClass(wanted, { path: (id) => `/student-shop/class/${id}`, failed: '商品加载失败' }, readShopItems),
  )
  channels.answer('act-on-pet', isPointsPage, (wanted) => {
    const { action, body } = fields(wanted)
    const path = ACTIONS.get(action)
    if (!path) throw new Error('Unknown pet action')
    return connection.request({
      method: 'POST',
      path,
      body: action === 'exchange' ? { class_id: connection.classId(), ...fields(body) } : body,
      classId: firstText(wanted, 'classId'),
      failed: '宠物操作失败',
    })
  })
}
