import { readFileSync } from 'node:fs'
import { listSources } from './gathered'

/**
 * Names the fields of the pages that come to show something else than what is saved. Once somebody has touched a field, it
 * ignores its attributes, and a value that it was given before already: it has to be bound to what is live.
 */
export function checkFields(): string {
  const complaints = listSources()
    .filter((path) => path.endsWith('.ts') && !path.endsWith('.test.ts'))
    .flatMap((path) => findDeadFields(readFileSync(path, 'utf8')).map(({ line, fault }) => `${path}:${line} ${fault}`))
  return complaints.join('\n')
}

export function findDeadFields(source: string): { line: number; fault: string }[] {
  return [...source.matchAll(/<(input|textarea|select|option)\b/g)].flatMap(({ index }) => {
    const tag = tagAt(source, index)
    const fault = faultOf(tag)
    return fault ? [{ line: source.slice(0, index).split('\n').length, fault }] : []
  })
}

function faultOf(tag: string): string {
  const [, bound, value = ''] = /[.?](value|checked|selected)=(\$\{.*)/s.exec(tag) ?? []
  if (!bound) return ''
  if (tag.includes(`?${bound}=`) || !/^\$\{[^}]*\blive\(/.test(value)) return `bind it live: .${bound}=\${live(…)}`
  const isKept = /@(input|change)=/.test(tag) || / readonly\b/.test(tag) || tag.startsWith('<option')
  return isKept ? '' : 'keep each letter, by @input: the next drawing would take them away'
}

/** The tag that begins there, with the code in it. */
function tagAt(source: string, start: number): string {
  let depth = 0
  for (let at = start; at < source.length; at++) {
    if (source[at] === '{') depth++
    else if (source[at] === '}') depth--
    else if (source[at] === '>' && depth === 0) return source.slice(start, at)
  }
  return ''
}
