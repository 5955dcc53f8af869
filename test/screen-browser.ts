import { chromium, type LaunchOptions } from 'playwright-core'
import { findChromium } from '../scripts/chromium.mjs'

// Replaces the list that playwright gives, so what matters of that stands here too.
const unwanted = [
  // Two more pages in each window, for an address bar that nobody sees: most of what a new classroom costs.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsUpgrades',
  'MediaRouter',
  'OptimizationHints',
  'PaintHolding',
  'SuppressFullscreenFromUnfocusedView',
  'Translate',
]

const launchOptions = (): LaunchOptions => ({
  executablePath: findChromium(),
  args: [
    `--disable-features=${unwanted.join()}`,
    '--autoplay-policy=no-user-gesture-required',
    '--use-fake-device-for-media-stream',
    '--use-fake-ui-for-media-stream',
    '--auto-accept-this-tab-capture',
  ],
  env: { ...(process.env as Record<string, string>), TZ: 'Asia/Shanghai' },
})

/** One browser for many test files, which find it by `SCREEN_BROWSER`. */
export const launchScreenBrowserServer = () => chromium.launchServer(launchOptions())

/** The browser that shows classrooms' screens: the shared one where there is one. */
export const openScreenBrowser = () =>
  process.env.SCREEN_BROWSER ? chromium.connect(process.env.SCREEN_BROWSER) : chromium.launch(launchOptions())
