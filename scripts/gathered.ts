import { readdirSync } from 'node:fs'
import type { Plugin } from 'esbuild'

/** All files of the client. */
export const listSources = () =>
  readdirSync('app', { recursive: true, encoding: 'utf8' })
    .map((path) => `app/${path.replaceAll('\\', '/')}`)
    .sort()

/** Patterns of the files that features bring along, by the name under which all of a pattern's files are imported. */
const PARTS = {
  'feature-pages': /^app\/[\w-]+\/shared\/pages\.ts$/,
  'settings-panels': /\/pages\/settings-panels\/[\w-]+\.ts$/,
  'settings-panels.css': /\/pages\/settings-panels\/[\w-]+\.css$/,
}

/** Lets one module import what all features bring along, so that nobody has to list them. */
export function gathered(): Plugin {
  const sources = listSources()
  return {
    name: 'gathered',
    setup(build) {
      build.onResolve({ filter: /^[\w-]+(\.css)?$/ }, ({ path }) => (path in PARTS ? { path, namespace: 'gathered' } : undefined))
      build.onLoad({ filter: /.*/, namespace: 'gathered' }, ({ path }) => {
        const found = sources.filter((source) => PARTS[path as keyof typeof PARTS].test(source))
        if (path.endsWith('.css'))
          return { contents: found.map((source) => `@import './${source}';`).join('\n'), loader: 'css', resolveDir: '.' }
        const imports = found.map((source, index) => `import part${index} from './${source}'`)
        const list = found.map((_, index) => `part${index}`)
        return { contents: `${imports.join('\n')}\nexport default [${list}]`, loader: 'js', resolveDir: '.' }
      })
    },
  }
}
