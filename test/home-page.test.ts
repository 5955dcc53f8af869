import assert from 'node:assert/strict'
import { resolve } from 'node:path'
import { after, test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { chinaMoment } from '../app/desktop/shared/china-time'
import { openScreenBrowser } from './screen-browser'

const browser = openScreenBrowser()
after(async () => (await browser).close())

const SUBJECTS =
  '语文,数学,英语,English Reading,道德与法治,Information Technology Course,综合实践活动与劳动教育课程实验,心理健康,音乐,体育,班会,自习'.split(
    ',',
  )

test('every subject stands there whole, however many lessons the day has', async () => {
  for (const [width, height] of [
    [1290, 858],
    [1640, 870],
    [908, 640],
  ] as const) {
    const page = await (await browser).newPage({ viewport: { width, height } })
    for (const count of [5, 9, 12]) {
      const bells = SUBJECTS.slice(0, count).map((_, index) => ({
        period_type: 'class',
        period_name: `第${index + 1}节`,
        start_time: `${index + 8}:00`,
        end_time: `${index + 8}:40`,
      }))
      const courses = bells.map(({ period_name }, index) => ({ day_of_week: 3, period_name, subject_name: SUBJECTS[index] }))
      await page.addInitScript(answerHomePage, { courses, periods: bells, now: chinaMoment('2026-09-02', '11:10') })
      await page.goto(pathToFileURL(resolve('dist/app/renderer/welcome.html')).href)
      await page.locator('#courseList .current').waitFor()
      const cut = await page.locator('#courseList b').evaluateAll((places) =>
        places.flatMap((place) => {
          const room = place.getBoundingClientRect()
          const isCut = [...place.children].some((line) => {
            const text = document.createRange()
            text.selectNodeContents(line)
            return text.getBoundingClientRect().right > room.right + 1 || line.getBoundingClientRect().bottom > room.bottom + 2
          })
          return isCut ? [place.textContent] : []
        }),
      )
      assert.deepEqual([await page.locator('#courseList b').count(), cut], [count, []], `${count} lessons at ${width}`)
    }
    await page.close()
  }
})

/** Runs in the page, in the client's place. */
function answerHomePage({ now, ...data }: { now: number; courses: unknown; periods: unknown }) {
  Date.now = () => now
  const desktop = {
    async ask(name: string, said?: { module: keyof typeof data }) {
      if (name === 'get-own-class') return { classId: '7', className: '三年级二班', schoolName: '', grade: '' }
      if (name === 'read-class-tool-data') return { classId: '7', data: (said && data[said.module]) ?? [] }
      return {}
    },
    tell() {},
    listen: () => () => {},
  }
  Object.assign(globalThis, { desktop })
}
