import { chromium, type LaunchOptions } from 'playwright-core'
import { findChromium } from '../scripts/chromium.mjs'

const launchOptions = (): LaunchOptions => ({
  executablePath: findChromium(),
  args: [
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
