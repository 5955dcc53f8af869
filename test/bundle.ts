import { build } from 'esbuild'

/** Modules as a page that a test has made itself can load them: their script, which calls what they export `kit`, and their styles. */
export async function bundle(contents: string, resolveDir: string): Promise<{ script: string; style: string }> {
  const { outputFiles } = await build({
    stdin: { contents, resolveDir },
    bundle: true,
    write: false,
    outdir: '.',
    format: 'iife',
    globalName: 'globalThis.kit',
  })
  const [script = '', style = ''] = ['.js', '.css'].map((end) => outputFiles.find(({ path }) => path.endsWith(end))?.text)
  return { script, style }
}
