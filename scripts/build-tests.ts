import { readFileSync, rmSync } from 'node:fs'
import { dirname, join, resolve, sep } from 'node:path'
import { build, type Plugin } from 'esbuild'
import { gathered } from './gathered'

const folder = 'dist/tests'

/** Compiles test files, each with all it needs of the project: a process that has to do so for itself takes longer than most tests. */
export async function buildTests(files: string[]): Promise<string[]> {
  rmSync(folder, { recursive: true, force: true })
  await build({
    entryPoints: files,
    outdir: folder,
    outbase: '.',
    bundle: true,
    inject: ['test/school-hour.ts'],
    packages: 'external',
    platform: 'node',
    target: 'node20',
    format: 'cjs',
    sourcemap: true,
    logLevel: 'warning',
    charset: 'utf8',
    plugins: [gathered(), ownFolders],
  })
  return files.map((file) => join(folder, file.replace(/\.ts$/, '.js')))
}

/** Tests find files beside their sources, although they run from another folder. */
const ownFolders: Plugin = {
  name: 'own folders',
  setup(build) {
    build.onLoad({ filter: /\.ts$/ }, ({ path }) => {
      if (path.startsWith(resolve('node_modules') + sep)) return undefined
      const source = readFileSync(path, 'utf8')
      if (!source.includes('__dirname')) return undefined
      return { contents: `const __dirname = ${JSON.stringify(dirname(path))};${source}`, loader: 'ts' }
    })
  },
}
