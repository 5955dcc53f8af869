import { readFileSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { listSources } from './gathered'

const MAP = 'docs/map.md'
/** A page's title, its folder, and what somebody has written about it. */
const ROW = /^\| (.*?) +\| \[.*\]\(\.\.\/(.+)\) +\|(.*)\|\n/gm

/** Writes the map's table of pages anew, and keeps what somebody has written in its last column. */
export function writeMap(): void {
  const map = readFileSync(MAP, 'utf8')
  const written = new Map([...map.matchAll(ROW)].map(([, , folder, words]) => [folder, words]))
  const rows = listPages().map(
    ({ title, folder }) => `| ${title} | [${folder.split('/').at(-1)}](../${folder}) |${written.get(folder) ?? '  '}|\n`,
  )
  let isFirst = true
  // The new rows take the place of the first old one; the other old ones go.
  const next = map.replace(ROW, () => {
    const here = isFirst ? rows.join('') : ''
    isFirst = false
    return here
  })
  writeFileSync(MAP, next)
}

/** Says when the table is not what `writeMap` would write. */
export function checkMap(): string {
  const said = [...readFileSync(MAP, 'utf8').matchAll(ROW)].map(([, title, folder]) => `${title} ${folder}`)
  const isTrue = said.join('\n') === listPages().map(({ title, folder }) => `${title} ${folder}`).join('\n') // biome-ignore format: one line
  return isTrue ? '' : `${MAP} names other pages than there are: npm run format`
}

const listPages = () =>
  listSources()
    .filter((path) => /\/pages\/.*\.html$/.test(path))
    .map((path) => ({ folder: dirname(path), title: /<title>(.*)<\/title>/.exec(readFileSync(path, 'utf8'))?.[1] ?? '' }))
