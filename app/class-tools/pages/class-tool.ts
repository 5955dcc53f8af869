import { html } from 'lit-html'
import type { ClassDataModule } from '../../class-data/shared/class-data'
import { chinaDate } from '../../desktop/shared/china-time'
import { firstText } from '../../desktop/shared/read'
import { ask, listen } from '../../page-kit/channels'
import { classToolData } from '../../page-kit/class-tool-data'
import { element } from '../../page-kit/element'
import { type IconName, icon } from '../../page-kit/icons'
import { hearShell } from '../../page-kit/shell-messages'

/** The class whose tool this is; its texts are empty while nobody is logged in. */
export type ToolClass = ReturnType<typeof toolClass>

interface ClassTool<Answer> {
  /** The tool follows their changes. */
  modules: ClassDataModule[]
  read: (classId: string, options: { forceRefresh: boolean }) => Promise<Answer>
  /** Nothing is known of this class yet, and whatever the page shows is another's. */
  begin: (own: ToolClass) => void
  /** A read begins or has ended. */
  working?: (isWorking: boolean) => void
  show: (answer: Answer) => void
  fail: (message: string) => void
  /** Said while nobody is logged in. */
  withoutClass: string
  /** Said when a failure has no text for people. */
  failed: string
}

/** Keeps a tool's page at what is known of its class, and says so when that is of an earlier day. */
export function followClassData<Answer extends { stale: boolean; cachedAt: number | null }>(tool: ClassTool<Answer>) {
  let own = toolClass({})
  let newest = 0
  const old = element('old')

  async function load(forceRefresh = false): Promise<void> {
    const ticket = ++newest
    const ifNewest = (run: () => void) => void (ticket === newest && run())
    tool.working?.(true)
    try {
      if (!own.classId || !own.token) throw new Error(tool.withoutClass)
      const answer = await tool.read(own.classId, { forceRefresh })
      ifNewest(() => {
        tool.show(answer)
        old.textContent = ageNote(answer)
        old.hidden = !old.textContent
      })
    } catch (error) {
      console.warn('[class-tool]', error)
      ifNewest(() => {
        tool.fail(textForPeople(error) || tool.failed)
        old.hidden = true
      })
    }
    ifNewest(() => tool.working?.(false))
  }

  function take(auth: unknown): void {
    const next = toolClass(auth)
    if (next.classId !== own.classId || next.token !== own.token) {
      old.hidden = true
      tool.begin(next)
    }
    own = next
    classToolData.bind(own.classId)
    void load()
  }

  tool.begin(own)
  hearShell('dashboard-auth-data', take)
  hearShell('dashboard-tool-activated', () => document.querySelector('.scroll')?.scrollTo(0, 0))
  classToolData.subscribe(({ keys }) => {
    if (tool.modules.some((module) => keys.includes(module))) return load()
  })
  listen('class-day-changed', () => void load())
  ask('get-auth-data')
    .catch((error) => console.warn('[class-tool]', error))
    // Unless the main window has said it meanwhile.
    .then((auth) => void (own.classId || take(auth)))

  return { refresh: () => load(true) }
}

/** Writes into elements of the page, by their ids. */
export function write(texts: Record<string, string>): void {
  for (const [id, text] of Object.entries(texts)) element(id).textContent = text
}

/** How something is going, in words and in colour. */
export function say(id: string, text: string, tone: 'good' | 'warn' | 'plain' = 'plain'): void {
  element(id).textContent = text
  element(id).dataset.tone = tone
}

/** For pages with a status and a button that refreshes. */
export function showWorking(isWorking: boolean): void {
  if (isWorking) say('status', '正在同步')
  ;(element('refresh') as HTMLButtonElement).disabled = isWorking
}

/** What stands in place of a table or list. */
export const insteadOfContent = (name: IconName, message: string) => html`<p class="empty">${icon(name)}<b>${message}</b></p>`

function toolClass(auth: unknown) {
  return {
    classId: firstText(auth, 'classId'),
    token: firstText(auth, 'sessionToken', 'token'),
    className: firstText(auth, 'className'),
    schoolName: firstText(auth, 'schoolName'),
  }
}

function ageNote({ stale, cachedAt }: { stale: boolean; cachedAt: number | null }): string {
  if (!stale || !cachedAt || chinaDate(cachedAt) === chinaDate(Date.now())) return ''
  const [, month, day] = chinaDate(cachedAt).split('-').map(Number)
  return `暂时取不到学校的最新内容，先看${month}月${day}日保存的，恢复后会自动更新`
}

/** Refusals between page and main process are written for developers. */
function textForPeople(error: unknown): string {
  const { message } = error as Error
  return /\p{Script=Han}/u.test(message) ? message : ''
}
