import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createSettingsNavigation } from './settings-navigation'

const navigation = () =>
  createSettingsNavigation([
    { id: 'updateTab', tabs: ['general/updates', 'runtime/version'] },
    { id: 'localRecurringTab', tabs: ['playback/tasks', 'playback/custom'] },
    { id: 'displayTab', tabs: ['general/system'] },
    { id: 'displayTab', tabs: ['desktop/courses'] },
  ])

test('a category is there with those of its tabs that have a panel, in the order of the contents', () => {
  const { categories, tabsOf } = navigation()
  assert.deepEqual(
    categories.map(({ id }) => [id, tabsOf(id).map(({ label }) => label)]),
    [
      ['desktop', ['课程悬浮']],
      ['playback', ['新建任务', '任务管理']],
      ['general', ['启动与托盘', '客户端更新']],
      ['runtime', ['版本信息']],
    ],
  )
})

test('others open a panel by its name and a group; a category opens where it was left', () => {
  const { find, choose } = navigation()
  choose('playback/tasks')
  const cases: [name: string, group: string | undefined, tab: string | undefined][] = [
    ['localRecurringTab', 'tasks', 'playback/tasks'],
    ['localRecurringTab', undefined, 'playback/custom'],
    ['playback', undefined, 'playback/tasks'],
    ['displayTab', 'system', 'general/system'],
    ['displayTab', 'wallpaper', 'desktop/courses'],
    ['general', 'no such group', 'general/system'],
    ['no such panel', undefined, undefined],
  ]
  for (const [name, group, tab] of cases) assert.equal(find(name, group), tab, `${name} ${group}`)
})
