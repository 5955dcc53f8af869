import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Browser } from 'playwright-core'
import { usualPlan } from '../../app/classroom-mode/shared/classroom-schedule'
import type { ClassroomSession } from '../../app/classroom-mode/shared/classroom-session'
import { courseWindow } from '../../app/classroom-mode/shared/classroom-timeline'
import { readPreferences } from '../../app/classroom-mode/shared/settings'

const MINUTE = 60_000

export type SessionPage = Awaited<ReturnType<typeof openSessionPage>>

/** The page of a session that somebody has opened by hand, without the rest of the client. */
export async function openSessionPage(browser: Browser, { isSilent = false, hasClock = false, heardMinutes = 0 } = {}) {
  const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } })
  if (hasClock) await page.clock.install()
  const now = await page.evaluate(() => Date.now())
  const startedAt = now - heardMinutes * MINUTE
  const session: ClassroomSession = {
    mode: 'reading',
    style: 'choral',
    startedAt,
    window: courseWindow({ plan: usualPlan('reading'), now: startedAt }),
    deviceKey: '',
    evaluation: null,
    samples: Array.from({ length: heardMinutes * 60 }, (_, second) => ({
      t: startedAt + second * 1000,
      v: 40 + 30 * Math.sin(second / 7),
    })),
    measurementCount: 0,
    measurementSum: 0,
  }
  const answers = {
    'v2-classroom-preferences-get': readPreferences({ microphone: { deviceId: 'default', source: 'manual' } }),
    'v2-classroom-session': session,
    'v2-classroom-content-get': {},
    'classroom-timer-read': { mode: 'setup' },
  }
  // The compiler wraps named functions in this.
  await page.addInitScript({ content: 'globalThis.__name = (named) => named' })
  await page.addInitScript((known: Record<string, unknown>) => {
    const hear: Record<string, (news: unknown) => void> = {}
    Object.assign(globalThis, {
      desktop: {
        ask: async (name: string) => known[name],
        tell() {},
        listen: (name: string, heard: (news: unknown) => void) => Object.assign(hear, { [name]: heard }),
      },
    })
    addEventListener('load', () => hear['v2-classroom-visible']?.({ mode: 'reading' }))
  }, answers)
  const file = pathToFileURL(resolve('dist/app/renderer/classroom-mode.html'))
  await page.goto(`${file}?mode=reading&silent=${isSilent ? 1 : 0}`)
  return {
    page,
    /** Lets time go by as fast as the page can. */
    pass: (minutes: number) => page.clock.runFor(minutes * MINUTE),
  }
}
