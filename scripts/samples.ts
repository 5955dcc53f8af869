import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** Where the samples are compiled, as if they lay in the client (`tsconfig.samples.json`). */
const SAMPLES = 'dist/samples'

/**
 * Takes the TypeScript samples out of the documents, so that the check of types sees them. Each sample says behind `ts` where
 * it would stand in the project. What it needs, and readers do not, stands before it in a comment. Returns what is wrong.
 */
export function takeOutSamples(): string {
  const found = listDocuments().flatMap((document) => {
    const samples = samplesOf(document)
    // Somebody is following the guide just now, and may have changed the samples' files.
    return samples.some(({ path }) => existsSync(path)) ? [] : samples
  })
  const samples = new Map(found.map(({ path, code }) => [join(SAMPLES, path), code]))
  mkdirSync(SAMPLES, { recursive: true })
  for (const file of readdirSync(SAMPLES, { recursive: true, encoding: 'utf8' })) {
    if (file.endsWith('.ts') && !samples.has(join(SAMPLES, file))) rmSync(join(SAMPLES, file))
  }
  for (const [path, code] of samples) {
    // Unchanged samples stay untouched, and need not be compiled again.
    if (existsSync(path) && readFileSync(path, 'utf8') === code) continue
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, code)
  }
  const nameless = found
    .filter(({ path }) => path === NAMELESS)
    .map(({ place }) => `${place}: say where this sample would stand, \`\`\`ts app/…`)
  return nameless.join('\n')
}

const NAMELESS = 'nameless.ts'

export const listDocuments = () =>
  ['README.md', ...['docs', 'school'].flatMap((folder) => readdirSync(folder).map((file) => `${folder}/${file}`))].filter((path) =>
    path.endsWith('.md'),
  )

export function samplesOf(document: string): { path: string; code: string; place: string }[] {
  const text = readFileSync(document, 'utf8')
  return [...text.matchAll(/^```ts *(.*)\n([\s\S]*?)^```$/gm)].map(({ index, 1: path, 2: code = '' }) => ({
    path: path || NAMELESS,
    code,
    place: `${document}:${text.slice(0, index).split('\n').length}`,
  }))
}
