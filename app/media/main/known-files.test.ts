import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createKnownFiles } from './known-files'

test('pages open what the class was sent, in earlier runs too, and nothing else of the PC', () => {
  const { includes, note, sentAs } = createKnownFiles({ platform: 'linux', folders: () => ['/home/class/Desktop', '/media/stick/'] })
  assert.equal(includes('/home/class/Desktop/通知.pdf'), false)
  sentAs(() => ['../通知.pdf', 'a (1).docx'])
  note('/anywhere/chosen.txt')
  const files: [path: string, isKnown: boolean][] = [
    ['/home/class/Desktop/通知.pdf', true],
    ['/media/stick/通知 (2).pdf', true],
    ['/media/stick/a (1).docx', true],
    ['/anywhere/chosen.txt', true],
    ['/home/class/Desktop/other.pdf', false],
    ['/home/class/通知.pdf', false],
    ['/home/class/Desktop/../通知.pdf', false],
    ['/home/class/Desktop/sub/通知.pdf', false],
  ]
  for (const [path, isKnown] of files) assert.equal(includes(path), isKnown, path)
})
