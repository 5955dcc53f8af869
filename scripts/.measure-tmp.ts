import { buildClient } from '../scripts/build'
import { prepareRoom } from '../test/room'
import { openScreenBrowser } from '../test/screen-browser'

async function main() {
  if (!process.env.NOBUILD) await buildClient()
  const browser = await openScreenBrowser()
  const times = []
  for (let i = 0; i < Number(process.env.N ?? 7); i++) {
    const room = await prepareRoom(browser, { environment: process.env.DBG ? { DESKTOP_BROADCAST_DEBUG: 'true' } : {} })
    await room.show()
    const page = await room.page('login')
    await page.getByRole('button', { name: '登录', exact: true }).waitFor()
    await new Promise((r) => setTimeout(r, Number(process.env.WAIT ?? 1500)))
    for (const key of '302188') await page.getByRole('button', { name: key, exact: true }).click()
    const pressed = await page.evaluate(() => {
      const b = [...document.querySelectorAll('button')].find((b) => b.textContent?.trim() === '登录')
      const t = Date.now()
      b!.click()
      return t
    })
    const d = await room.school.connected()
    const r = room.school.received
    times.push(d.since - pressed)
    console.log(
      'total',
      d.since - pressed,
      r.requests
        .filter((q) => q.at >= pressed)
        .slice(0, 6)
        .map((q) => q.path.slice(8) + ':' + (q.at - pressed))
        .join(' '),
      'identity',
      r.frames[0].at - pressed,
    )
    if (process.env.DBG) console.log(room.log())
    await room.close()
  }
  console.log(times.sort((a, b) => a - b))
  await browser.close()
}
void main()
