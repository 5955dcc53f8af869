import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findUnjoined, findWrongImports, importsOf } from './check-imports'

test('a feature that uses one below it is found, in each way to import', () => {
  const find = (path: string, source: string) => findWrongImports(importsOf(path, source), ['desk', 'bells', 'quiz'], ['bells > quiz'])
  const page = 'app/bells/pages/bells/bells'
  const allowed = `import { strip } from '../../../quiz/kit/strip'`
  const cases: [path: string, source: string, complaints: RegExp[]][] = [
    [`${page}.ts`, allowed, []],
    [`${page}.css`, `@import '../../../quiz/kit/strip.css';`, []],
    ['app/quiz/main/index.ts', `${allowed}\nimport type { Bell } from '../../bells/shared/bell'`, [/bells > quiz is over/]],
    ['app/bells/main/index.ts', `import type { Quiz } from '../../quiz/main'`, [/uses app\/quiz\/main/]],
    ['app/desk/shared/desk.ts', `export const later = () => import('../../bells/kit/ring')`, [/bells\/kit\/ring/, /is over/]],
    [`${page}.ts`, `${allowed}\nimport '../../../praise/kit/praise'`, [/app\/praise has no place/]],
  ]
  for (const [path, source, complaints] of cases) {
    const found = find(path, source)
    assert.equal(found.length, complaints.length, found.join('\n'))
    complaints.forEach((complaint, index) => void assert.match(found[index] ?? '', complaint))
  }
})

test('a feature that app/main.ts does not join is found', () => {
  const client = importsOf('app/main.ts', `import { createQuiz } from './quiz/main'`)
  const parts = ['quiz/main/index', 'bells/main/index', 'bells/main/ring'].flatMap((part) =>
    importsOf(`app/${part}.ts`, `import type { Core } from '../../desktop/main/core'`),
  )
  const found = findUnjoined([...client, ...parts])
  assert.equal(found.length, 1, found.join('\n'))
  assert.match(found[0] ?? '', /^app\/bells\/main\/index\.ts never runs/)
})
