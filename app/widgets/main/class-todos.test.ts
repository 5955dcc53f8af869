import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import type { SchoolAnswer } from '../../connection/shared/school-answer'
import type { Fields } from '../../desktop/shared/read'
import type { ClassTodoItem } from '../shared/class-todo'
import { type ClassTodosNeeds, createClassTodos } from './class-todos'
import type { FloatingWidget } from './floating-windows'

const DAY = 24 * 3_600_000

test('to-dos leave one by one as their time runs out, even if that is weeks away', async () => {
  const room = classroom()
  await room.push({ item: { id: 1, displayUntil: room.clock.now() + 30 * DAY } })
  await room.push({ item: { id: 2, displayUntil: room.clock.now() + 31 * DAY } })
  await room.clock.advance(30 * DAY)
  assert.deepEqual(room.shown(), ['1', '2'])
  await room.clock.advance(1000)
  assert.deepEqual(room.shown(), ['2'])
  await room.clock.advance(DAY)
  assert.deepEqual([room.shown(), room.clock.waiting()], [[], 0])
})

test('what was taken off the screen stays away until the school sends it again', async () => {
  const room = classroom()
  await room.push({ items: [{ id: 1 }, { id: 2 }] })
  room.say('dismiss-class-todo-item', '1')
  await room.push({ item: { id: 3 } })
  room.say('refresh-class-todos')
  assert.deepEqual(room.shown(), ['2', '3'])
  await room.push({ item: { id: 1 } })
  await room.push({ action: 'deleted', id: 2 })
  await room.push({ classId: 8, item: { id: 9 } })
  assert.deepEqual(room.shown(), ['3', '1'])
  await room.push({ action: 'deleted' })
  assert.deepEqual(room.shown(), [])
})

test('each change of a to-do is read aloud once, when the class sees it, and taking one away silences all of them', async () => {
  const room = classroom({ seen: false })
  const spoken = { enableTTS: true, title: '一' }
  await room.push({
    items: [
      { id: 1, ...spoken },
      { id: 2, title: '二' },
    ],
  })
  await room.clock.advance(1000)
  assert.deepEqual(room.spoken, [])

  room.appear()
  await room.clock.advance(1000)
  await room.push({ item: { id: 1, ...spoken } })
  await room.push({ item: { id: 1, ...spoken, updatedAt: '2026-03-02 10:00' } })
  await room.clock.advance(1000)
  assert.deepEqual(room.spoken, ['班级待办：一', '班级待办：一'])

  room.isBusy = true
  await room.push({
    items: [
      { id: 3, ...spoken, title: '三' },
      { id: 4, ...spoken, title: '四' },
      { id: 5, ...spoken, title: '五' },
    ],
  })
  await room.push({ action: 'deleted', id: 3 })
  await room.clock.settle()
  assert.deepEqual(room.stopped, ['班级待办：三'])
  room.say('dismiss-class-todo-item', '4')
  await room.clock.settle()
  assert.deepEqual(room.stopped, ['班级待办：三', '班级待办：四', '班级待办：五'])
})

test('an acknowledged to-do says so, whether or not the school sends it back, and is not read again', async () => {
  const room = classroom()
  await room.push({ item: { id: 'a/b', title: '一', enableTTS: true, feedbackRequired: true } })
  await room.clock.advance(1000)
  room.answer = { success: false, message: '待办已删除', data: null, status: 404, cause: 'refused' }
  assert.deepEqual(await room.ask('a/b'), { success: false, message: '待办已删除' })
  assert.equal(room.items[0]?.feedbackDone, false)

  for (const data of [{}, { item: { id: 'a/b', title: '一', enableTTS: true, feedbackRequired: true, updatedAt: '2026-03-02 10:00' } }]) {
    room.answer = { success: true, message: '', data, body: {}, answeredAt: 0 }
    assert.deepEqual(await room.ask('a/b'), { success: true })
    assert.equal(room.items[0]?.feedbackDone, true)
  }
  await room.clock.advance(1000)
  assert.deepEqual([room.asked.at(-1), room.spoken.length], ['/class-todos/a%2Fb/feedback', 1])
  assert.deepEqual(await room.ask(''), { success: false, message: '缺少待办ID' })
})

/** A classroom that opens no window: `shown` says which to-dos it would show. */
function classroom({ seen = true } = {}) {
  const clock = createFakeClock(Date.UTC(2026, 2, 2))
  const heard = new Map<string, (said: unknown) => unknown>()
  let push: (frame: Fields) => Promise<void> = async () => {}
  let widget: FloatingWidget | undefined
  let isOpen = false
  const room = {
    clock,
    items: [] as readonly ClassTodoItem[],
    spoken: [] as string[],
    asked: [] as string[],
    answer: undefined as SchoolAnswer | undefined,
    /** Whether something else is heard, so that what is to be read aloud waits. */
    isBusy: false,
    /** The texts whose reading was stopped. */
    stopped: [] as string[],
    push: (frame: Fields) => push(frame),
    say: (name: string, said?: unknown) => heard.get(name)?.(said),
    ask: async (id: string) => heard.get('class-todo-feedback')?.(id),
    shown: () => (isOpen ? room.items.map(({ id }) => id) : []),
    appear() {
      seen = true
      widget?.onShown?.()
    },
  }
  const hear = (name: string, _from: unknown, answer: (said: never) => unknown) =>
    void heard.set(name, answer as (said: unknown) => unknown)
  const needs = {
    core: {
      clock,
      channels: { answer: hear, hear },
      senders: { page: () => () => true },
      announcer: { pushToWindow: (_window: unknown, _name: string, items: readonly ClassTodoItem[]) => void (room.items = items) },
      teachingMode: { look: async () => false },
    },
    floatingWindows: {
      add(added: FloatingWidget) {
        widget = added
        return {
          current: () => ({ isVisible: () => seen }),
          open: () => void (isOpen = true),
          close() {
            isOpen = false
            added.onClosed?.()
          },
        }
      },
    },
    connection: {
      onFrame: (_kind: string, handler: typeof push) => void (push = handler),
      classId: () => 7,
      readAuthData: () => ({ deviceId: 'pc-1' }),
      request: async ({ path }: { path: string }) => {
        room.asked.push(path)
        return room.answer
      },
    },
    classData: { accepts: ({ classId = 7 }: Fields) => classId === 7, delta: () => true },
    speech: {
      async speak({ text }: { text: string }, signal: AbortSignal) {
        room.spoken.push(text)
        if (room.isBusy) await new Promise((resolve) => signal.addEventListener('abort', resolve))
        if (signal.aborted) room.stopped.push(text)
      },
    },
  }
  createClassTodos(needs as unknown as ClassTodosNeeds)
  return room
}
