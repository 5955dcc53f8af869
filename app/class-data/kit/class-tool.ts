import { followOwnClass, type OwnClass } from '../../connection/kit/own-class'
import { hearShell } from '../../dashboard/kit/shell-messages'
import { chinaDate } from '../../desktop/shared/china-time'
import type { ClassDataModule } from '../../desktop/shared/class-data-modules'
import { refuse } from '../../desktop/shared/outcome'
import { listen, textForPeople } from '../../page-kit/channels'
import { element } from '../../page-kit/element'
import { everyMinute } from '../../page-kit/every-minute'
import type { ClassToolReadResult } from '../shared/channels'
import { type CallPupil, calledAmong, readPupils } from '../shared/pupils'
import { classToolData } from './class-tool-data'

export type { OwnClass }

interface ClassTool<Answer> {
  /** The modules whose changes the tool follows. */
  modules: ClassDataModule[]
  read: (classId: string, options: { forceRefresh: boolean }) => Promise<Answer>
  /** Called when another class has logged in: nothing is known of it yet, and whatever the page shows belongs to the last one. */
  begin: (own: OwnClass) => void
  /** A read begins or has ended. */
  working?: (isWorking: boolean) => void
  show: (answer: Answer) => void
  fail: (message: string) => void
  /** Said while nobody is logged in. */
  withoutClass: string
  /** Said when a failure has no text for people. */
  failed: string
  /** Said of contents that the school has not confirmed. Without this text, only contents of an earlier day are marked as such. */
  unconfirmed?: string
}

/** Keeps a tool's page at what is known of its class, and says so when that is of an earlier day (in `#old`). */
export function followClassData<Answer extends { stale: boolean; cachedAt: number | null }>(tool: ClassTool<Answer>) {
  let own: OwnClass = { classId: '', className: '', schoolName: '', grade: '' }
  let newest = 0
  let shown: Answer | undefined
  const old = element('old')

  async function load(forceRefresh = false): Promise<void> {
    const ticket = ++newest
    const ifNewest = (run: () => void) => void (ticket === newest && run())
    tool.working?.(true)
    try {
      if (!own.classId) refuse(tool.withoutClass)
      const answer = await tool.read(own.classId, { forceRefresh })
      ifNewest(() => draw(answer))
    } catch (error) {
      console.warn('[class-tool]', error)
      ifNewest(() => {
        forget()
        tool.fail(textForPeople(error) || tool.failed)
      })
    }
    ifNewest(() => tool.working?.(false))
  }

  function draw(answer: Answer) {
    tool.show(answer)
    shown = answer
    old.textContent = (answer.stale && tool.unconfirmed) || ageNote(answer)
    old.hidden = !old.textContent
  }

  function forget() {
    shown = undefined
    old.hidden = true
  }

  tool.begin(own)
  followOwnClass((next) => {
    if (next.classId !== own.classId) {
      forget()
      tool.begin(next)
    }
    own = next
    classToolData.bind(own.classId)
    void load()
  })
  hearShell('dashboard-tool-activated', () => void (own.classId && load()))
  classToolData.subscribe(({ keys }) => {
    if (tool.modules.some((module) => keys.includes(module))) return load()
  })
  listen('class-day-changed', () => void load())
  // The current lesson and the next one change with the clock alone.
  everyMinute(() => shown && draw(shown))

  return { refresh: () => load(true) }
}

/** Rows about pupils, and what these are called among the class. */
export type AboutPupils = ClassToolReadResult & { called: CallPupil }

/** Reads a module whose rows are about pupils, for `followClassData`; the page must be among the readers of `students` too. */
export const readAboutPupils =
  (module: ClassDataModule) =>
  async (classId: string, options: { forceRefresh: boolean }): Promise<AboutPupils> => {
    const [answer, students] = await Promise.all([
      classToolData.read(module, { classId, ...options }),
      // Nobody waits for the class list: it is followed, and the page drawn again with it.
      classToolData.read('students', { classId, localOnly: true }),
    ])
    return { ...answer, called: calledAmong(readPupils(students.data)) }
  }

/** Writes into elements of the page, by their ids. */
export function write(texts: Record<string, string>): void {
  for (const [id, text] of Object.entries(texts)) element(id).textContent = text
}

/** Says in words and in colour how something is going. */
export function say(id: string, text: string, tone: 'good' | 'warn' | 'plain' = 'plain'): void {
  element(id).textContent = text
  element(id).dataset.tone = tone
}

/** For pages with a status and a button that refreshes. */
export function showWorking(isWorking: boolean): void {
  if (isWorking) say('status', '正在同步')
  ;(element('refresh') as HTMLButtonElement).disabled = isWorking
}

function ageNote({ stale, cachedAt }: { stale: boolean; cachedAt: number | null }): string {
  if (!stale || !cachedAt || chinaDate(cachedAt) === chinaDate(Date.now())) return ''
  const [, month, day] = chinaDate(cachedAt).split('-').map(Number)
  return `暂时取不到学校的最新内容，先看${month}月${day}日保存的，恢复后会自动更新`
}
