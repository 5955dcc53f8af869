import { spawn } from 'node:child_process'
import { createHash, X509Certificate } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { melody } from '../school/melody'
import { startSchool } from '../school/school'
import { classAtDesks, filmOf } from '../test/film'
import { describeCall, openPrograms } from '../test/programs'
import type { ProgramCall } from '../test/programs/answers'
import { deviceOptions } from '../test/screen-browser'
import { buildClient } from './build'
import { findChromium } from './chromium.mjs'
import { interrupted, startClient, stopProcess } from './client-process'

// Always the same, since what the client keeps belongs to its server's address.
const SCHOOL_PORT = 39301
const BUILT = 'dist/app/package.json'
const INSTALLER_STARTS_MS = 3000

/**
 * The classroom's screen beside a sample school, until Ctrl-C or until the client is quit. The client takes this machine
 * for a PC with Windows, whose programs are played: what they are told is printed. With `--real` it has the machine's own
 * programs. With `--standbys` the school has three servers, which can be switched off at the teacher's desk.
 */
export async function run(args: string[]) {
  const isReal = args.includes('--real')
  const standbys = args.includes('--standbys')
  await buildClient({ sample: true })
  const stopped = interrupted()
  const school = await startSchool({ port: SCHOOL_PORT, standbys }).catch((error: Error) => {
    console.error(`The sample school cannot open, perhaps since another one runs: ${error.message}`)
    process.exit(1)
  })
  let installerStarted = false
  const programs = await openPrograms(resolve('.cache/sample-windows'), {
    windows: true,
    hear(call) {
      if (call.program === 'Tavrel-Setup') installerStarted = call.args.includes('--force-run')
      const said = describeBriefly(call)
      if (said) console.log(`Windows was told:   ${said}`)
    },
  })
  const { LOCAL_AI_PYTHON = '' } = programs.environment
  // The sample school's login stays out of the way of a real one. What a PC with Windows has kept, another cannot read.
  const kept = resolve(isReal ? '.cache/sample-real' : '.cache/sample-classroom')
  // The pages that the school handed out last time would hide those that were just built.
  rmSync(join(kept, 'tavrel/renderer-packs'), { recursive: true, force: true })
  const startSampleClient = () =>
    startClient({
      args: ['--show-main-window', ...args.filter((arg) => !['--real', '--standbys'].includes(arg))],
      environment: {
        XDG_CONFIG_HOME: kept,
        ...school.environment,
        ...(isReal ? { LOCAL_AI_PYTHON: process.env.LOCAL_AI_PYTHON || LOCAL_AI_PYTHON } : programs.environment),
      },
      hear: (text) => process.stdout.write(text),
    })
  /** Whether the client has ended for an update: its installer begins just then, and starts the client again. */
  async function isUpdated(): Promise<boolean> {
    const version = school.updates.newestProgram()
    if (!version || version === builtManifest().version) return false
    for (let waited = 0; waited < INSTALLER_STARTS_MS && !installerStarted; waited += 100) await wait(100)
    if (!installerStarted) return false
    installerStarted = false
    // The installer of the sample school brings nothing: the same client comes back, under the new version.
    writeFileSync(BUILT, JSON.stringify({ ...builtManifest(), version }))
    return true
  }

  let client = startSampleClient()
  const browser = await client.screen.then(
    (address) => {
      console.log(`Teacher's desk:     ${school.deskUrl}`)
      console.log(`Log the class in with its pass phrase ${school.passPhrase}. Ctrl-C ends everything.`)
      const browser = openBrowser(address, school.certificate)
      if (!browser) console.log(openByHand([address, school.deskUrl]))
      return browser
    },
    // The client has said itself why it ended.
    () => undefined,
  )

  let ended = await Promise.race([stopped, client.ended])
  while (ended === 0 && (await isUpdated())) {
    client = startSampleClient()
    ended = await Promise.race([stopped, client.ended])
  }
  await Promise.all([browser && stopProcess(browser), client.stop(), school.stop()])
  process.exit(typeof ended === 'number' ? ended : 0)
}

const builtManifest = () => JSON.parse(readFileSync(BUILT, 'utf8'))

/** Both addresses answer this machine alone. */
function openByHand(addresses: string[]): string {
  const tunnels = addresses.map((address) => `-L ${new URL(address).port}:127.0.0.1:${new URL(address).port}`).join(' ')
  return `No browser could be opened: open the classroom's screen by its address. From another machine, first: ssh ${tunnels} <this machine>`
}

const BRIEF = 160
/** What PowerShell scripts begin and end with. */
const FRAME = /^(try|catch|}|\$\w+Preference|\[Console\]|exit|Add-Type)/
/** On one line; empty for what only watches, all day long, which window is in front. */
function describeBriefly(call: ProgramCall): string {
  if (call.script.includes('ReadLine')) return ''
  const lines = describeCall(call)
    .replace(/^powershell /, '$&\n')
    .split('\n')
  const said = lines
    .map((line) => line.trim())
    .filter((line) => line && !FRAME.test(line))
    .join(' ')
  return said.length > BRIEF ? `${said.slice(0, BRIEF)}…` : said
}

/** A class before the camera, and somebody who hums, where this machine has neither camera nor microphone. */
function ownDevices(): string[] {
  const has = (folder: string, kind: RegExp) => existsSync(folder) && readdirSync(folder).some((name) => kind.test(name))
  if (process.platform !== 'linux' || has('/dev', /^video\d/) || has('/dev/snd', /^pcm.*c$/)) return []
  const [camera, microphone] = ['.cache/camera.y4m', '.cache/microphone.wav']
  mkdirSync('.cache', { recursive: true })
  writeFileSync(camera, filmOf(classAtDesks, 2))
  writeFileSync(microphone, melody([262, 294, 330, 349, 392, 0].map((pitch) => [pitch, 0.4])))
  return deviceOptions({ camera, microphone })
}

/** By which a browser trusts this certificate alone. */
function keyDigest(certificate: Buffer): string {
  const key = new X509Certificate(certificate).publicKey.export({ type: 'spki', format: 'der' })
  return createHash('sha256').update(key).digest('base64')
}

/** A browser that remembers what the pages stored, where there is a display to show it on. */
function openBrowser(address: string, certificate?: Buffer) {
  const chromium = findChromium()
  const display = process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY
  if (!chromium || !display) return undefined
  const options = [
    `--app=${address}`,
    `--user-data-dir=${resolve('.cache/screen-profile')}`,
    '--no-first-run',
    '--start-maximized',
    '--disable-features=Translate,GetDisplayMediaRequiresUserActivation',
    '--autoplay-policy=no-user-gesture-required',
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--auto-accept-this-tab-capture',
    ...ownDevices(),
    ...(certificate ? [`--ignore-certificate-errors-spki-list=${keyDigest(certificate)}`] : []),
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ]
  const browser = spawn(chromium, options, { env: { ...process.env, TZ: 'Asia/Shanghai' }, stdio: 'ignore' })
  return browser.on('error', ({ message }) => console.error(`The browser did not open: ${message}`))
}
