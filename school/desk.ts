import { readFileSync } from 'node:fs'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import type { DeskActions, DeskState } from './desk/state'
import { type Call, ok, type Reply, refuse } from './http'

interface DeskNeeds {
  state(): DeskState
  /** Runs when anything changed; returns its own undo. */
  watch(run: () => void): () => void
  actions: { [Name in keyof DeskActions]: (said: DeskActions[Name]) => void }
}

const folder = join(__dirname, 'desk')

/** The page on which people play the teacher. It hears of every change as it happens. */
export function createDesk({ state, watch, actions }: DeskNeeds) {
  let built: Promise<Record<string, Reply>> | undefined

  return async ({ method, path, body }: Call, response: ServerResponse): Promise<Reply | null> => {
    if (path === '/desk/events') return follow(response)
    const name = path.split('/')[2] ?? ''
    if (method === 'POST') return act(name, body)
    built ??= buildPage()
    return (await built)[name] ?? refuse(404, '没有这个地址')
  }

  function act(name: string, body: unknown): Reply {
    if (!Object.hasOwn(actions, name)) return refuse(404, '没有这个操作')
    try {
      actions[name as 'send'](body as DeskActions['send'])
      return ok()
    } catch (error) {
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
      waiting ??= setTimeout(tell, 50)
    })
    // Some things end by themselves, such as a login code nobody looks at any more.
    const pulse = setInterval(tell, 5000)
    response.on('close', () => {
      clearInterval(pulse)
      clearTimeout(waiting)
      leave()
    })
    response.writeHead(200, { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-store' })
    tell()
    return null
  }
}

async function buildPage(): Promise<Record<string, Reply>> {
  const { build } = await import('esbuild')
  const { outputFiles } = await build({
    entryPoints: [join(folder, 'page.ts'), join(folder, 'page.css')],
    outdir: folder,
    bundle: true,
    write: false,
    charset: 'utf8',
    logLevel: 'warning',
  })
  const built = (kind: string) => outputFiles.find((file) => file.path.endsWith(kind))?.contents
  return {
    '': { headers: { 'Content-Type': 'text/html; charset=utf-8' }, body: readFileSync(join(folder, 'page.html')) },
    'page.js': { headers: { 'Content-Type': 'text/javascript; charset=utf-8' }, body: built('.js') },
    'page.css': { headers: { 'Content-Type': 'text/css; charset=utf-8' }, body: built('.css') },
  }
}
