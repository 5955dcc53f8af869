import assert from 'node:assert/strict'
import { test } from 'node:test'
import { wallpaperUrl } from './windows-static-wallpaper'

test("the class's login fetches nothing but uploads of its own school", () => {
  const school = 'https://school.example:8443'
  assert.equal(wallpaperUrl('/uploads/a/../清晨.jpg', school), `${school}/uploads/%E6%B8%85%E6%99%A8.jpg`)
  const refused = [
    '/uploads/../api/v2/classes',
    '/uploads/%2e%2e/api/v2/classes',
    '/other/a.jpg',
    'https://school.example/uploads/a.jpg',
    'http://school.example:8443/uploads/a.jpg',
    'https://teacher:secret@school.example:8443/uploads/a.jpg',
    '//elsewhere.example/uploads/a.jpg',
    'file:///uploads/a.jpg',
  ]
  for (const address of refused) assert.throws(() => wallpaperUrl(address, school), /壁纸必须使用本系统上传的图片/, address)
})
