import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { test } from 'node:test'
import { pathToFileURL } from 'node:url'
import type { Page } from 'playwright-core'
import { openClassroom } from './classroom'
import { openClassTool } from './main-window'
import type { Room } from './room'

// On classroom PCs pages are files, which a browser trusts less than the pages of one server: no modules, no requests, no
// look into each other. The screen's server hides that, so here they are files in a browser that makes no exceptions.

type Carry = (kind: 'ask' | 'tell' | 'listen', channel: string, said?: unknown) => Promise<unknown>

declare const carry: Carry
declare const carryBack: (channel: string, news: unknown) => Promise<void>
declare const hear: (channel: string, news: unknown) => void

test('the main window and its tools work as files', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  await openClassTool(room, '课程表')
  const page = await openAsFile(room, 'dashboard-shell')

  await page.locator('#v3-primary').getByRole('button', { name: '班级工具' }).click()
  await page.getByRole('tab', { name: '课程表' }).click()
  const tool = page.frameLocator('iframe:not([inert])')
  await tool.getByRole('cell', { name: '语文' }).first().waitFor()

  const frame = page.frames().find((one) => nameOf(one.url()) === 'electronic-schedule.html')
  const opened = await frame?.evaluate(
    () =>
      new Promise((resolve) => {
        window.open = (address) => {
          resolve(address)
          return null
        }
        const link = Object.assign(document.createElement('a'), { href: 'https://school.example/' })
        document.body.append(link)
        link.click()
      }),
  )
  assert.equal(opened, 'https://school.example/')

  const refused = await frame?.evaluate(
    () =>
      new Promise((resolve) => {
        document.addEventListener('securitypolicyviolation', ({ effectiveDirective }) => resolve(effectiveDirective))
        document.body.insertAdjacentHTML('beforeend', '<b onclick="alert()"></b>')
        ;(document.body.lastElementChild as HTMLElement).click()
      }),
  )
  assert.equal(refused, 'script-src-attr')

  await tool.getByRole('button', { name: '返回欢迎页' }).click()
  await page.getByRole('heading', { name: '班级概况' }).waitFor()
})

const nameOf = (address: string) => new URL(address).pathname.split('/').pop()

/** Opens a page of the client from its file. Its channels, and those of its frames, lead through the same pages on the screen. */
async function openAsFile({ screen }: Room, name: string): Promise<Page> {
  const asFiles = (value: unknown = null) =>
    JSON.parse(JSON.stringify(value).replaceAll(`${new URL(screen.url()).origin}/files/`, 'file:///')) as unknown
  const page = await screen.context().newPage()

  await screen.exposeFunction('carryBack', async (channel: string, news: unknown) => {
    for (const frame of page.frames()) await frame.evaluate(([to, what]) => hear(to, what), [channel, asFiles(news)] as const)
  })
  await page.exposeBinding('carry', async ({ frame }, ...[kind, channel, said]: Parameters<Carry>) => {
    const twin = screen.frames().find((one) => nameOf(one.url()) === nameOf(frame.url()))
    if (kind !== 'listen') return asFiles(await twin?.evaluate(([how, to, what]) => desktop[how](to, what), [kind, channel, said] as const))
    await twin?.evaluate((to) => void desktop.listen(to, (news: unknown) => carryBack(to, news)), channel)
  })
  await page.addInitScript(bridge, readFileSync('dist/app/preload/channels.js', 'utf8'))
  const address = pathToFileURL(resolve(`dist/app/renderer/${name}.html`))
  const known = screen.frames().find((one) => nameOf(one.url()) === `${name}.html`)
  const told = asFiles(Object.fromEntries(new URL(known?.url() ?? '').searchParams)) as Record<string, string>
  await page.goto(`${address}?${new URLSearchParams(told)}`)
  return page
}

/** Runs the client's own bridge with what it needs of the platform. */
function bridge(preload: string) {
  const hearers: [string, (event: unknown, news: unknown) => void][] = []
  const electron = {
    ipcRenderer: {
      invoke: (channel: string, said: unknown) => carry('ask', channel, said),
      send: (channel: string, said: unknown) => carry('tell', channel, said),
      on(channel: string, hearer: (event: unknown, news: unknown) => void) {
        hearers.push([channel, hearer])
        return carry('listen', channel)
      },
    },
    contextBridge: { exposeInMainWorld: (name: string, api: unknown) => Object.assign(window, { [name]: api }) },
  }
  Object.assign(window, {
    hear(channel: string, news: unknown) {
      for (const [to, hearer] of hearers) if (to === channel) hearer({}, news)
    },
  })
  new Function('require', preload)(() => electron)
}
