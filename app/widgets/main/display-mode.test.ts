import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Setting, switchSetting } from '../../desktop/shared/setting'
import { leaveAttendanceDisplayMode } from '../shared/settings'
import { createDisplayMode } from './display-mode'

test('a widget keeps its mode, and the old switch decides where none is stored', () => {
  const cases: [stored: Record<string, unknown>, mode: string][] = [
    [{}, 'never'],
    [{ enabled: false }, 'never'],
    [{ enabled: true }, 'always'],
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
    get: <Value>({ key, read }: Setting<Value>) => read(stored[key]),
    set: <Value>({ key }: Setting<Value>, value: Value) => void (stored[key] = value),
  }
  const mode = { ...leaveAttendanceDisplayMode, key: 'mode' }
  return createDisplayMode({ settings, mode, enabled: switchSetting('enabled', false) })
}
