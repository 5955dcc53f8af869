import { resolve } from 'node:path'
import { chromium } from 'playwright-core'
import { findChromium, findTestChromium } from '../scripts/chromium.mjs'
import { takeProcessors } from './take-processors'
import { pressByTouch, type Way } from './touch'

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
  /** Every page knows the cameras by the same ids, as on a classroom PC. Only the machine's own Chromium can do that. */
  keepIds?: boolean
  /**
   * Pages that film the screen get what is on it, instead of a film; there is no camera then. This, too, needs the machine's own
   * Chromium.
   */
  seesScreen?: boolean
}

/** Without a film or a sound of its own, the browser shows and plays something of its own. */
export const deviceOptions = ({ camera, microphone }: Pick<Devices, 'camera' | 'microphone'>) => [
  '--use-fake-device-for-media-stream',
  '--use-fake-ui-for-media-stream',
  ...(camera ? [`--use-file-for-fake-video-capture=${resolve(camera)}`] : []),
  ...(microphone ? [`--use-file-for-fake-audio-capture=${resolve(microphone)}`] : []),
]

const processors = takeProcessors()
/** How fingers press instead of the mouse, where a test run asks for them. */
const touches = process.env.TOUCHES as Way | undefined

/** The browser that shows classrooms' screens. */
export async function openScreenBrowser(devices: Devices = {}) {
  await processors
  const browser = await chromium.launch({
    executablePath: devices.keepIds || devices.seesScreen ? findChromium() : findTestChromium(),
    // Scroll bars take their room in a classroom, too.
    ignoreDefaultArgs: ['--hide-scrollbars'],
    args: [
      '--lang=zh-CN',
      `--disable-features=${unwanted.join()}`,
      '--disable-gpu',
      '--autoplay-policy=no-user-gesture-required',
      ...(devices.seesScreen ? [] : deviceOptions(devices)),
      '--auto-accept-this-tab-capture',
    ],
    env: { ...(process.env as Record<string, string>), TZ: 'Asia/Shanghai', LANGUAGE: 'zh_CN' },
  })
  const openContext = browser.newContext.bind(browser)
  browser.newContext = async (options) => {
    const context = await openContext(options)
    await context.addInitScript(showRests)
    if (touches) context.once('page', (page) => pressByTouch(page, touches))
    return context
  }
  return browser
}

/**
 * A place that takes no press for a moment (`press-once.ts`) swallows one, as people would want. A test's press is always meant,
 * so this rule lets it wait until the place takes it. The page's own `elementFromPoint` still finds such a place.
 */
function showRests() {
  const rule = new CSSStyleSheet()
  rule.replaceSync('.resting body, .resting dialog::backdrop, [data-resting] { pointer-events: none }')
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, rule]
  const find = document.elementFromPoint.bind(document)
  document.elementFromPoint = (x, y) => {
    const resting = document.querySelectorAll('[data-resting]')
    for (const button of resting) button.removeAttribute('data-resting')
    const found = find(x, y)
    for (const button of resting) button.setAttribute('data-resting', '')
    return found
  }
}
