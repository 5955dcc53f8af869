import { readFileSync } from 'node:fs'
import { join } from 'node:path/posix'
import { listSources } from './gathered'

/** The folders of `app/` in their order: each uses only those above it. A new one stands below all that it uses. */
const FEATURES = [
  'desktop',
  'page-kit',
  'display-settings',
  'connection',
  'dashboard',
  'settings',
  'startup',
  'remote-control',
  'class-data',
  'confirmations',
  'registration',
  'attendance',
  'hygiene',
  'violations',
  'data-collection',
  'media',
  'exam',
  'contact',
  'broadcast',
  'speech',
  'class-tools',
  'homework',
  'points',
  'inbox',
  'timed-playback',
  'smart-attendance',
  'widgets',
  'welcome',
  'updates',
  'question-text',
  'wallpaper',
  'questions',
  'ai-assistant',
  'paper-grading',
  'quiz',
  'classroom-mode',
  'edge-shortcuts',
]

/** Whose pages and kits use one below them all the same. What runs in the main process never does. */
const BACK_UP = [
  'desktop > page-kit',
  'desktop > display-settings',
  'desktop > settings',
  'connection > settings',
  'dashboard > remote-control',
  'dashboard > questions',
  'dashboard > paper-grading',
  'dashboard > quiz',
  'media > speech',
  'broadcast > speech',
]

const HERE = 'scripts/check-imports.ts'
const IMPORTED = /\b(?:from|import|module) *\(?'(\.[^']+)'/g

type Import = { from: string; to: string }

/** Names the imports by which a feature uses one that stands below it, and the features that never come up. */
export function checkImports(): string {
  const imports = listSources()
    .filter((path) => /\.(ts|css)$/.test(path) && !path.endsWith('.test.ts'))
    .flatMap((path) => importsOf(path, readFileSync(path, 'utf8')))
  return [...findUnjoined(imports), ...findWrongImports(imports, FEATURES, BACK_UP)].join('\n')
}

export const importsOf = (path: string, source: string): Import[] =>
  [...source.matchAll(IMPORTED)].map(([, to = '']) => ({ from: path, to: join(path, '..', to) }))

/** A feature whose main part nobody joins has pages that get no answer, and the log says nothing of it. */
export function findUnjoined(imports: Import[]): string[] {
  const joined = imports.filter(({ from }) => from === 'app/main.ts').map(({ to }) => `${to}/index.ts`)
  const parts = new Set(imports.map(({ from }) => from).filter((path) => /^app\/[\w-]+\/main\/index\.ts$/.test(path)))
  return [...parts].filter((part) => !joined.includes(part)).map((part) => `${part} never runs: join it in app/main.ts`)
}

export function findWrongImports(imports: Import[], features: string[], backUp: string[]): string[] {
  const complaints = new Set<string>()
  const unused = new Set(backUp)
  for (const { from, to } of imports) {
    const [user, used] = [featureOf(from), featureOf(to)]
    if (!user || !used || user === used) continue
    const nameless = [user, used].find((feature) => !features.includes(feature))
    if (nameless) complaints.add(`app/${nameless} has no place in FEATURES of ${HERE} yet: write it below the last one that it uses`)
    if (nameless || features.indexOf(used) < features.indexOf(user)) continue
    const arrow = `${user} > ${used}`
    unused.delete(arrow)
    if (!backUp.includes(arrow) || /^app\/[\w-]+\/(main|shared)\//.test(from))
      complaints.add(
        `${from} uses ${to}, but ${used} stands below ${user} in FEATURES of ${HERE}: if ${user} is new, write it below ${used}; else let ${used} bring it to ${user}, or move up what both need`,
      )
  }
  for (const arrow of unused) complaints.add(`${arrow} is over: take it out of BACK_UP in ${HERE}, so that it stays so`)
  return [...complaints]
}

/** `bells` of `app/bells/main/index.ts`; what lies in `app/` itself belongs to none. */
const featureOf = (path: string) => /^app\/([\w-]+)\//.exec(path)?.[1]
