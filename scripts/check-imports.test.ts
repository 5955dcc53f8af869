import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findWrongImports, importsOf } from './check-imports'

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
