import assert from 'node:assert/strict'
import { test } from 'node:test'
import { shortName } from './short-name'

test('names that are cut stay different, however their dots are coded', () => {
  const names: [name: string, short: string][] = [
    ['阿不都热依木·买买提', '阿·买买提'],
    ['阿不都热依木•买买提江', '阿·买买提江'],
    ['古丽扎尔・艾尼瓦尔', '古丽扎尔'],
    ['努尔艾力·吐尔逊 7号', '努·吐尔逊 7号'],
    ['努尔艾力·吐尔逊 17号', '努·吐尔逊 17号'],
    ['阿依努尔·艾力', '阿依努尔·艾力'],
    ['阿不都热依木.艾力', '阿不·艾力'],
    ['阿依努尔·吐尔地', '阿·吐尔地'],
    ['阿依古丽·艾力', '阿依古丽·艾力'],
    ['阿依古丽·买合木提', '阿·买合木提'],
    ['阿卜杜热合曼买买提江', '阿卜杜热合…'],
    ['阿卜杜热依木买买提江', '阿卜杜热依…'],
    ['茹仙古丽阿不都拉江', '茹仙古丽…'],
    ['迪丽努尔艾合买提江 7号', '迪丽努尔艾合买提江 7号'],
    ['王芳 3号', '王芳 3号'],
    ['王芳（大）', '王芳（大）'],
  ]
  const all = names.map(([name]) => name)
  for (const [name, short] of names) assert.equal(shortName(name, all), short)
})
