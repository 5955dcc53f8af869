import assert from 'node:assert/strict'
import { test } from 'node:test'

type Wanted = { module: string; classId: string; mode: string }

test('a tool reads its class, at once where this PC knows it, and hears of changes once', async (context) => {
  context.mock.method(console, 'warn', () => {})
  const { classToolData, asked, hold, push, known } = await openPage()
  const { read } = classToolData
  const settle = () => new Promise((resolve) => setTimeout(resolve, 5))

  await assert.rejects(read('students', { classId: undefined }), { message: '缺少班级认证信息' })
  // Nothing is known yet: the school's answer is waited for.
  const rows = await Promise.all([read('students', { classId: 7 }), read('students', { classId: '7' })])
  assert.deepEqual(
    rows.map(({ data }) => data),
    ['ensure', 'ensure'],
  )
  assert.deepEqual(asked(), ['7 students read', '7 students ensure'])

  // Known: it is shown although the school never answers.
  known.add('students')
  hold('ensure')
  assert.equal((await read('students', { classId: 7 })).data, 'read')
  assert.deepEqual(asked(), ['7 students read', '7 students ensure'])
  await read('students', { classId: 7, localOnly: true })
  assert.equal((await read('students', { classId: 7, forceRefresh: true })).data, 'refresh')
  assert.deepEqual(asked(), ['7 students read', '7 students refresh'])

  const changes: object[] = []
  classToolData.subscribe(() => {
    throw new Error('one listener fails')
  })
  const stop = classToolData.subscribe((change) => changes.push(change))
  push('client-class-data-updated', { classId: '7', keys: ['students'] })
  push('client-class-data-updated', { classId: '8', keys: ['periods'] })
  push('client-class-data-updated', { classId: '7', keys: ['seatLayout', 'students'] })
  await settle()
  assert.deepEqual(changes, [{ classId: '7', keys: ['students', 'seatLayout'] }])

  // The class changes while an answer and a change are on their way.
  const release = hold('refresh')
  const late = read('students', { classId: 7, forceRefresh: true })
  push('client-class-data-updated', { classId: '7', keys: ['students'] })
  push('own-class', { classId: '8' })
  release()
  await assert.rejects(late, { message: '班级已切换' })
  await settle()
  assert.equal(changes.length, 1)
  push('client-class-data-updated', { classId: '8', keys: ['periods'] })
  await settle()
  assert.equal(changes.length, 2)
  stop()

  const now = [{ id: 3, name: '赵敏' }, { student_id: '1', name: '王芳芳' }] // biome-ignore format: one line
  assert.deepEqual(classToolData.reconcileSelection([{ id: 1, name: '王芳' }, { id: 2 }, { id: 3 }, {}], now), [now[1], now[0]])
})

/** The reader as a page has it. */
async function openPage() {
  const requests: string[] = []
  const known = new Set<string>()
  const held = new Map<string, Promise<void>>()
  const listeners = new Map<string, (news: unknown) => void>()
  const window = new EventTarget()
  const desktop = {
    async ask(_name: string, { module, classId, mode }: Wanted) {
      requests.push(`${classId} ${module} ${mode}`)
      await held.get(mode)
      return { success: true, classId, module, data: mode === 'read' && !known.has(module) ? null : mode }
    },
    listen: (name: string, hear: (news: unknown) => void) => listeners.set(name, hear),
  }
  Object.assign(globalThis, { window, desktop })

  const { classToolData } = await import('./class-tool-data')
  return {
    classToolData,
    known,
    asked: () => requests.splice(0),
    /** Keeps answers of this mode back until released. */
    hold(mode: string) {
      let release = () => {}
      held.set(mode, new Promise((resolve) => (release = resolve)))
      return release
    },
    push: (name: string, news: object) => listeners.get(name)?.(news),
  }
}
