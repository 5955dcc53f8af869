/*
 * Serves the desk's page, streams the state to it and runs the operations it asks for. A POST
 * calls an operation of a feature by name; the event stream sends the whole state at once, after
 * changes and at a steady pulse; other paths get the page and its bundled script and styles. What
 * an operation changes reaches the page through `watch` and the stream, not through the reply to
 * the POST.
 */
import { readdirSync, readFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import type { DeskClass, DeskState } from './desk/state'
import type { OnlineDevice } from './gateway'
import type { Features } from './ground'
import { type Call, ok, type Reply, refuse } from './http'
import { HEAD_TEACHER, SCHOOL, type SchoolClass } from './sample'

interface DeskNeeds {
  classes: SchoolClass[]
  features: Features
  online(): OnlineDevice[]
  /** Calls `run` whenever anything has changed, until the returned function is called. */
  watch(run: () => void): () => void
}

/**
 * Undefined stands for a feature that is not there; such a feature has no operations and shows
 * nothing.
 */
type Operations = Record<string, unknown> | undefined

const folder = join(__dirname, 'desk')

/** The page on which people play the teacher. It hears of every change as it happens, and does what tests can do. */
export function createDesk({ classes, features, online, watch }: DeskNeeds) {
  const joined = Object.entries(features as unknown as Record<string, Operations>)
  let built: Promise<Record<string, Reply>> | undefined

  const state = (): DeskState => ({
    school: SCHOOL.name,
    teacher: HEAD_TEACHER,
    classes: classes.map(({ id, name, passPhrase }) => {
      // A feature appears on the desk through its `onDesk`, which is called for each class
      // whenever the state is built. Without one its value is undefined, which JSON leaves out.
      const shown = joined.map(([feature, operations]) => [
        feature,
        typeof operations?.onDesk === 'function' ? operations.onDesk(id) : undefined,
      ])
      const own = { id, name, passPhrase, online: online().find(({ classId }) => classId === String(id)) }
      // The class's own fields come last, so a feature called `name` or `online` cannot displace
      // them.
      return { ...Object.fromEntries(shown), ...own } as DeskClass
    }),
  })

  async function act(name: string, operation: string, said: unknown): Promise<Reply> {
    const operations = joined.find(([feature]) => feature === name)?.[1] ?? {}
    // Only the feature's own properties count; an inherited name such as `toString` gets a 404.
    const run = Object.hasOwn(operations, operation) && operations[operation]
    // The body is the list of arguments: a POST to `/desk/seats/swap` with `["A", null]` calls
    // `swap('A', undefined)` of the feature `seats`.
    if (typeof run !== 'function' || !Array.isArray(said)) return refuse(404, '没有这个操作')
    try {
      // What is left out arrives as null.
      await run(...said.map((value) => value ?? undefined))
      return ok()
    } catch (error) {
      // An operation refuses by throwing, and its message goes to the page. The `await` above is
      // needed for rejections of asynchronous operations to end up here as well.
      return refuse(400, (error as Error).message)
    }
  }

  function follow(response: ServerResponse) {
    let waiting: NodeJS.Timeout | undefined
    const tell = () => {
      waiting = undefined
      response.write(`data: ${JSON.stringify(state())}\n\n`)
    }
    const leave = watch(() => {
      // A burst of changes shares one timer and so one message, sent 50 ms after the first of
      // them. `tell` clears `waiting` so that the next change can start a new timer.
      waiting ??= setTimeout(tell, 50)
    })
    // The desk also shows what ends without an event, such as a login code that nobody looks at any more.
    const pulse = setInterval(tell, 5000)
    // Ends both timers and the watch with the connection; otherwise each page that was closed
    // would go on being written to.
    response.on('close', () => {
      clearInterval(pulse)
      clearTimeout(waiting)
      leave()
    })
    response.writeHead(200, { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-store' })
    // Gives a new page its first state without waiting for a change.
    tell()
    return null
  }

  return async ({ method, path, body }: Call, response: ServerResponse): Promise<Reply | null> => {
    if (path === '/desk/events') return follow(response)
    // The path starts with a slash, so the first part is empty and the second is `desk`. For
    // `/desk` itself the name is empty, which is the key of the HTML page.
    const [, , name = '', operation = ''] = path.split('/')
    if (method === 'POST') return act(name, operation, body)
    // Keeps the promise and not its result, so requests that arrive during the first build share
    // it. Later edits to the page's files show after a restart.
    built ??= buildPage()
    return (await built)[name] ?? refuse(404, '没有这个地址')
  }
}

async function buildPage(): Promise<Record<string, Reply>> {
  // Loaded here, so that a run in which nobody opens the desk does without the bundler.
  const { build } = await import('esbuild')
  // The page's own styles come first, since the features' stand on them.
  const parts = readdirSync(folder).filter((file) => /\.(ts|css)$/.test(file))
  const imports = ['page.css', ...parts.filter((file) => file !== 'page.css')].map((file) => `import './${file}'`)
  // The list of imports is the entry point, so a new script or style in the folder joins the page
  // by being there. Nothing is written to disk; `outdir` only gives the results their paths.
  const { outputFiles } = await build({
    stdin: { contents: imports.join('\n'), resolveDir: folder },
    outdir: folder,
    bundle: true,
    write: false,
    charset: 'utf8',
    logLevel: 'warning',
  })
  // Picks the script or the styles by the end of the path.
  const built = (kind: string) => outputFiles.find((file) => file.path.endsWith(kind))?.contents
  return {
    '': { headers: { 'Content-Type': 'text/html; charset=utf-8' }, body: readFileSync(join(folder, 'page.html')) },
    'page.js': { headers: { 'Content-Type': 'text/javascript; charset=utf-8' }, body: built('.js') },
    'page.css': { headers: { 'Content-Type': 'text/css; charset=utf-8' }, body: built('.css') },
  }
}
