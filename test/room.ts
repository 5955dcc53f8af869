import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { Agent } from 'node:https'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Browser, Frame } from 'playwright-core'
import { createHttp } from '../app/connection/main/http'
import { listPrograms, listWindows, passTime } from '../browser-shell/control'
import { remember } from '../browser-shell/main/store'
import { patienceMs } from '../school/patience'
import { type School, startSchool } from '../school/school'
import { startClient } from '../scripts/client-process'
import { openPrograms } from './programs'
import { removeFolder } from './test-folder'

declare global {
  /** What the client's bridge puts into every page, for the code that tests run there. */
  const desktop: {
    ask(name: string, said?: unknown): Promise<unknown>
    tell(name: string, said?: unknown): void
    listen(name: string, hear: (news: never) => void): () => void
  }
}

export type Room = Awaited<ReturnType<typeof prepareRoom>>

export interface RoomOptions {
  /** Starts as a PC on which 三年级二班 logged in before. */
  loggedIn?: boolean
  /** A PC with Windows, as far as the client can tell. */
  windows?: boolean
  /** Its school has two more servers, for when the first one fails. */
  standbys?: boolean
  /** How large its screen is, which the client knows before it opens a window. */
  size?: { width: number; height: number }
  /** Another classroom's school; each has one of its own otherwise. */
  school?: School
  args?: string[]
  environment?: Record<string, string>
  /** What is run instead of the client. */
  main?: string
  /** Changes the PC before its client is started for the first time. */
  setUp?: (pc: { userData: string; programs: Awaited<ReturnType<typeof openPrograms>> }) => void
}

/** Finds the page once it takes keys: a window that has just come does not. */
export const READY = 'html:not(.resting) body'

const failures = 'dist/test-failures'
const FULL_HD = { width: 1920, height: 1080 }
/** Shorter than the client waits for any answer. */
const STEP_MS = 2500

/** A school, its client in a process of its own, and the classroom's screen, which `show` waits for. */
export async function prepareRoom(
  browser: Browser,
  { loggedIn, windows, standbys, size = FULL_HD, school: sharedSchool, args, environment, main, setUp }: RoomOptions = {},
) {
  const context = await browser.newContext({ viewport: size, locale: 'zh-CN' })
  context.setDefaultTimeout(patienceMs)
  await context.grantPermissions(['camera', 'microphone', 'clipboard-read', 'clipboard-write'])
  // The compiler wraps named functions in this, those too that a test sends into a page.
  await context.addInitScript({ content: 'globalThis.__name = (named) => named' })
  const home = mkdtempSync(join(tmpdir(), 'classroom-'))
  const userData = join(home, 'tavrel')
  for (const folder of ['Desktop', 'Documents', 'Downloads', 'Videos']) mkdirSync(join(home, folder))
  const school = sharedSchool ?? (await startSchool({ standbys }))
  const programs = await openPrograms(home, { windows })
  mkdirSync(userData)
  remember(userData, { viewport: size })
  if (loggedIn) await saveLogin(school, userData)
  setUp?.({ userData, programs })

  let port = '0'
  let log = ''
  let client = start()
  const screen = await context.newPage()

  function start() {
    return startClient({
      args,
      main,
      environment: {
        XDG_CONFIG_HOME: home,
        // Its desktop receives the files that teachers send.
        HOME: home,
        // The pages' storage belongs to the port, so a restarted client takes the same one.
        SCREEN_PORT: port,
        ...school.environment,
        ...programs.environment,
        ...environment,
      },
      hear: (text) => {
        log += text
      },
    })
  }

  async function show() {
    const address = await client.screen
    port = new URL(address).port
    await screen.goto(address)
  }

  /** Waits for something on the screen, but no longer than the client lives. */
  const whileRunning = <Value>(awaited: Promise<Value>) =>
    Promise.race([
      awaited,
      client.ended.then((code) => {
        throw new Error(`The client ended (${code}):\n${client.output()}`)
      }),
    ])

  async function takeTurns() {
    for (let turns = 0; turns < 20; turns++) await listWindows(client.process)
  }

  const windowOf = (page: string) => screen.locator(`iframe[data-page="${page}"]`)

  const room = {
    school,
    /** The PC's programs, `powershell.exe` or `lp`, which only note what the client told them. */
    programs,
    /** The whole screen, on which every window is a frame. */
    screen,
    /** The folder that the client keeps its files in. */
    userData,
    /** The page of a window, by its file's name: `banner`. Hidden windows count. */
    async page(name: string): Promise<Frame> {
      const window = windowOf(name)
      let frame: Frame | null | undefined
      // A window of that name may just be closing, and the next one coming.
      while (!frame) {
        await whileRunning(window.waitFor({ state: 'attached' }))
        frame = await (await window.elementHandle())?.contentFrame()
      }
      // A new window begins with an empty page, which is loaded at once.
      await whileRunning(frame.waitForURL(({ protocol }) => protocol !== 'about:' || name === 'blank'))
      return frame
    },
    /** Waits until the window of a page is closed. */
    gone: (name: string) => windowOf(name).waitFor({ state: 'detached' }),
    show,
    /** All that the client said since the classroom opened. */
    log: () => log,
    /** The running client; `browser-shell/control.ts` acts as the PC around its process. */
    get client() {
      return client
    },
    /** Ends the client as a shutdown of the PC does; its files and its pages' storage stay. */
    stop: () => client.stop(),
    /** `settings` take the place of those with the same names on its PC. */
    async restart(settings?: object) {
      // A running client would write its own over them.
      await client.stop()
      if (settings) {
        const file = join(userData, 'settings.json')
        writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), ...settings }))
      }
      client = start()
      await show()
    },
    /**
     * Lets time go by for the client, minutes in a moment, or until what is awaited has come. The school answers in
     * between, and pages come up: however busy this machine is, all get their turns.
     */
    async letPass(ms: number, until = () => false) {
      // A page that waits for what never comes does not hold time up for long.
      let looks = 200
      // Programs begin and end in real time, however much of the client's passes.
      const areAtWork = async () => (await listPrograms(client.process)).every(programs.isBusy)
      for (let passed = 0; passed < ms && !until(); passed += STEP_MS) {
        while (!(await areAtWork()) && looks-- > 0) await wait(20)
        await passTime(client.process, STEP_MS)
        await Promise.all([wait(40), takeTurns()])
        while ((await listWindows(client.process)).some(({ loading }) => loading) && looks-- > 0) await wait(20)
      }
    },
    /** To look at while writing a test: `dist/screenshots/<name>.png`. */
    screenshot: (name: string) => screen.screenshot({ path: `dist/screenshots/${name}.png` }),
    /** Keeps what a failed test leaves to look at. */
    async record(name: string) {
      mkdirSync(failures, { recursive: true })
      const path = join(failures, name.replace(/[\s/\\:*?"<>|]+/g, '-'))
      writeFileSync(`${path}.log`, log)
      await screen
        .screenshot({ path: `${path}.png` })
        .catch((error: Error) => console.error(`No screenshot of "${name}": ${error.message}`))
    },
    async close() {
      await client.stop()
      await Promise.all([context.close(), programs.close(), sharedSchool || school.stop()])
      await removeFolder(home)
    },
  }
  return room
}

/** Writes what a pass-phrase login leaves on the PC. */
async function saveLogin(school: School, userData: string) {
  const ask = createHttp({ secureAgent: new Agent({ ca: school.certificate }) })
  const reply = await ask({ method: 'POST', url: `${school.origin}/api/v2/classes/verify`, body: { token: school.passPhrase } })
  const { data } = reply.body as { data: object }
  // Tests look at what the client itself asked.
  school.received.requests.pop()
  writeFileSync(join(userData, 'auth.json'), JSON.stringify({ token: school.passPhrase, ...data, loginTime: new Date().toISOString() }))
}
