import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chosenShortcuts, SHORTCUTS } from './home-shortcuts'
import { createNavigationState } from './navigation-state'
import { toolsMap } from './tools'

test('an area opens with its first entry, and later where it was left', () => {
  const state = createNavigationState()
  const found = (area: string, entry?: string) => state.find(area, entry)?.entry.id
  const go = (area: string, entry: string) => {
    const place = state.find(area, entry)
    if (place && 'tool' in place.entry) state.enter({ ...place, entry: place.entry })
  }
  assert.equal(found('tools'), 'homework')
  go('tools', 'points')
  go('classroom', 'exam')
  assert.equal(found('tools'), 'points')
  assert.equal(found('tools', 'no such entry'), 'homework')
  assert.equal(found('no such area'), undefined)
})

test('a tool that is asked for by its name is found in the area that shows all of it', () => {
  const where = (tool: string) => {
    const place = createNavigationState().enterTool(tool)
    return place && `${place.area.id}/${place.entry.id}`
  }
  assert.deepEqual(['settings', 'home', 'classroomLauncher', 'aiGrading', 'toString'].map(where), [
    'settings/settings',
    'receive/realtime-broadcast',
    'classroom/reading',
    'classroom/paperGrading',
    undefined,
  ])
  assert.deepEqual(
    Object.keys(toolsMap).filter((tool) => !where(tool)),
    [],
  )
})

test('stored shortcuts are known ones, each once, and no more than fit', () => {
  const ids = (stored: unknown) => chosenShortcuts(stored).map(({ id }) => id)
  const usual = ['random', 'seats', 'reading', 'study']
  for (const damaged of [null, { 0: 'duty' }, 3, 'duty']) assert.deepEqual(ids(damaged), usual)
  assert.deepEqual(ids([]), [])
  const stored = ['duty', 'gone', 'duty', null, 'exam', 'noon', 'study', 'points', 'seats', 'random']
  assert.deepEqual(ids(stored), ['duty', 'exam', 'noon', 'study', 'points', 'seats'])
})

test('every shortcut leads to an entry of the navigation', () => {
  const state = createNavigationState()
  for (const { area, entry } of SHORTCUTS) assert.equal(state.find(area, entry)?.entry.id, entry)
})
