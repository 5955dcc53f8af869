import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createDisplayMode } from './display-mode'

test('a widget keeps its mode, and the old switch decides where none is stored', () => {
  const cases: [stored: Record<string, unknown>, mode: string][] = [
    [{}, 'always'],
    [{ enabled: false }, 'never'],
    [{ enabled: false, mode: 'break' }, 'break'],
    [{ enabled: false, mode: 'Break' }, 'never'],
    [{ enabled: true, mode: 7 }, 'always'],
  ]
  for (const [stored, mode] of cases) assert.equal(widget(stored).read().displayMode, mode, JSON.stringify(stored))

  const stored: Record<string, unknown> = { mode: 'break', enabled: true }
  const leaveBoard = widget(stored)
  leaveBoard.save(true)
  assert.equal(stored.mode, 'break')
  leaveBoard.save(false)
  assert.deepEqual([leaveBoard.read(), stored.enabled], [{ enabled: false, displayMode: 'never' }, false])
  leaveBoard.save(true)
  assert.equal(stored.mode, 'always')
})

function widget(stored: Record<string, unknown>) {
  const settings = {
    getSync: (key?: string) => stored[key ?? ''],
    hasSync: (key: string) => key in stored,
    setSync: (key: string, value: unknown) => void (stored[key] = value),
    unsetSync: () => {},
  }
  return createDisplayMode({ settings, modeKey: 'mode', switchKey: 'enabled' })
}
