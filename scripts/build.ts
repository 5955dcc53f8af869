import { cpSync, existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { type BuildOptions, build } from 'esbuild'

const common: BuildOptions = { bundle: true, sourcemap: true, logLevel: 'warning', charset: 'utf8', legalComments: 'none' }

/** Builds the client, as Electron and the browser shell both run it, and the shell. */
export const buildClient = () => Promise.all([replaceFolder('dist/app', buildApp), replaceFolder('dist/browser-shell', buildShell)])

async function buildApp(out: string) {
  mkdirSync(join(out, 'renderer'), { recursive: true })

  const features = readdirSync('app', { withFileTypes: true }).filter((entry) => entry.isDirectory())
  const inFeatures = (folder: string) => features.map((feature) => join('app', feature.name, folder)).filter((path) => existsSync(path))
  const pages = inFeatures('pages').flatMap((folder) =>
    readdirSync(folder, { withFileTypes: true }).flatMap((entry) => (entry.isDirectory() ? [join(folder, entry.name)] : [])),
  )
  const pageParts = (kind: string) => pages.map((page) => join(page, `${basename(page)}.${kind}`)).filter((path) => existsSync(path))
  const filesOf = (folder: string, kind: string) =>
    inFeatures(folder).flatMap((path) =>
      readdirSync(path)
        .filter((name) => name.endsWith(`.${kind}`) && !name.endsWith(`.test.${kind}`))
        .map((name) => join(path, name)),
    )

  const forPages: BuildOptions = {
    ...common,
    platform: 'browser',
    target: 'chrome108',
    format: 'iife',
    external: ['../assets/*', '../../assets/*'],
  }
  await Promise.all([
    build({
      ...common,
      entryPoints: ['app/main.ts'],
      outdir: out,
      platform: 'node',
      target: 'node16',
      format: 'cjs',
      external: ['electron'],
    }),
    build({
      ...common,
      entryPoints: named(filesOf('bridge', 'ts')),
      outdir: join(out, 'preload'),
      platform: 'node',
      target: 'chrome108',
      format: 'cjs',
      external: ['electron'],
    }),
    build({ ...forPages, entryPoints: named([...pageParts('ts'), ...pageParts('css')]), outdir: join(out, 'renderer') }),
    // What one page puts into another: app/<feature>/inserts.
    build({ ...forPages, entryPoints: named(filesOf('inserts', 'ts')), outdir: join(out, 'renderer/js') }),
    build({ ...forPages, entryPoints: named(filesOf('inserts', 'css')), outdir: join(out, 'renderer/css') }),
  ])

  for (const page of pageParts('html')) cpSync(page, join(out, 'renderer', basename(page)))
  cpSync('app/assets', join(out, 'assets'), { recursive: true })
  cpSync('package.json', join(out, 'package.json'))
}

/** What runs the client without Electron, its screen page included. */
async function buildShell(out: string) {
  const forScreen: BuildOptions = { ...common, platform: 'browser', target: 'chrome108', format: 'iife', outdir: out }
  await Promise.all([
    build({ ...common, entryPoints: ['browser-shell/hook.ts'], outdir: out, platform: 'node', target: 'node16', format: 'cjs' }),
    build({ ...forScreen, entryPoints: ['browser-shell/screen/screen.ts', 'browser-shell/screen/screen.css'] }),
    // Stands inside every page, so it is kept small.
    build({ ...forScreen, entryPoints: ['browser-shell/screen/boot.ts'], minify: true, sourcemap: false }),
  ])
  cpSync('browser-shell/screen/screen.html', join(out, 'screen.html'))
}

/** A client that runs meanwhile keeps its pages until the new ones are all there. */
async function replaceFolder(folder: string, build: (out: string) => Promise<void>) {
  const out = `${folder}-${process.pid}`
  try {
    await build(out)
    rmSync(folder, { recursive: true, force: true })
    renameSync(out, folder)
  } finally {
    rmSync(out, { recursive: true, force: true })
  }
}

/** Each output takes the plain name of its source, whatever folder that lies in. */
function named(sources: string[]) {
  return sources.map((source) => ({ in: source, out: basename(source).replace(/\.\w+$/, '') }))
}
