import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { resolve } from 'node:path'
import { chromium } from 'playwright-core'
import { findChromium } from '../scripts/chromium.mjs'

// Replaces the list that playwright gives, so what matters of that stands here too.
const unwanted = [
  // Two more pages in each window, for an address bar that nobody sees: most of what a new classroom costs.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  // A teacher who wants to see the screen is not there to press a button.
  'GetDisplayMediaRequiresUserActivation',
  'HttpsUpgrades',
  'MediaRouter',
  'OptimizationHints',
  'PaintHolding',
  // A page process that stands by for the next page: each classroom would start several, and use none.
  'SpareRendererForSitePerProcess',
  'SuppressFullscreenFromUnfocusedView',
  'Translate',
]

/** Files that the browser takes for what camera and microphone give: a Y4M film (`film.ts`) and a WAV sound. */
export interface Devices {
  camera?: string
  microphone?: string
}

/** Without a film or a sound of its own, the browser shows and plays something of its own. */
export const deviceOptions = ({ camera, microphone }: Devices) => [
  '--use-fake-device-for-media-stream',
  '--use-fake-ui-for-media-stream',
  ...(camera ? [`--use-file-for-fake-video-capture=${resolve(camera)}`] : []),
  ...(microphone ? [`--use-file-for-fake-audio-capture=${resolve(microphone)}`] : []),
]

const launch = (devices: Devices, port?: number) =>
  chromium.launch({
    executablePath: findChromium(),
    args: [
      `--disable-features=${unwanted.join()}`,
      '--autoplay-policy=no-user-gesture-required',
      ...deviceOptions(devices),
      '--auto-accept-this-tab-capture',
      ...(port ? [`--remote-debugging-port=${port}`] : []),
    ],
    env: { ...(process.env as Record<string, string>), TZ: 'Asia/Shanghai' },
  })

/** Browsers for many test files, which find them by `SCREEN_BROWSERS`: a browser has one hand for all its windows. */
export async function launchSharedBrowsers(count: number) {
  const ports = await Promise.all([...Array(count)].map(freePort))
  const browsers = await Promise.all(ports.map((port) => launch({}, port)))
  return {
    environment: { SCREEN_BROWSERS: ports.join(' ') },
    close: () => Promise.all(browsers.map((browser) => browser.close())),
  }
}

/** The browser that shows classrooms' screens: a shared one where there is one, unless it needs devices of its own. */
export function openScreenBrowser(devices: Devices = {}) {
  const shared = devices.camera || devices.microphone ? [] : (process.env.SCREEN_BROWSERS?.split(' ') ?? [])
  return shared.length ? chromium.connectOverCDP(`http://127.0.0.1:${shared[process.pid % shared.length]}`) : launch(devices)
}

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  server.close()
  await once(server, 'close')
  return port
}
