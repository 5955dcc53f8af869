import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path/posix'
import { listDocuments, samplesOf } from './samples'

const NAMED = /`((?:app|browser-shell|school|scripts|test)\/[\w./-]+)`/g
const LINKED = /\]\(([^)#:]+)(?:#[^)]*)?\)/g

/** Names the files that a document speaks of, and that have gone or moved. */
export function checkPlaces(): string {
  const documents = listDocuments()
  // Samples are not there, nor is the rest of their features.
  const samples = documents.flatMap(samplesOf).map(({ path }) => path)
  const isSample = (path: string) => samples.some((sample) => sample === path || sample.startsWith(`${featureOf(path)}/`))
  const isGone = (path: string) => !existsSync(path) && !isSample(path)
  return documents
    .flatMap((document) => {
      const text = readFileSync(document, 'utf8').replace(/^```[\s\S]*?^```$/gm, '')
      const named = [...text.matchAll(NAMED)].map(([, path = '']) => path)
      const linked = [...text.matchAll(LINKED)].map(([, path = '']) => join(dirname(document), path))
      return [...named, ...linked].filter(isGone).map((path) => `${document} speaks of ${path}, which is not there`)
    })
    .join('\n')
}

/** `app/bells` of `app/bells/main/index.ts`; what lies elsewhere belongs to none. */
const featureOf = (path: string) => /^app\/[\w-]+(?=\/)/.exec(path)?.[0]
