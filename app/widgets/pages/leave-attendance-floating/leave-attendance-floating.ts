import { html, render } from 'lit-html'
import { calledAmong, readPupils } from '../../../class-data/shared/pupils'
import type { ClassDataModule } from '../../../desktop/shared/class-data-modules'
import { ask, listen, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { drawIcons } from '../../../page-kit/icons'
import { jointedName } from '../../../page-kit/jointed-name'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { floatPanel } from '../../kit/floating-panel'
import { awayPupils } from '../../shared/leave-board'

const board = element('board')
const refresh = element('refresh') as HTMLButtonElement
let newest = 0
/** Whether the board was folded on the desktop, where it is again what it was once the main window is away. */
let wasFolded = false

drawIcons()
floatPanel(board)
element('close').onclick = () => tell('close-leave-attendance-window')
element('fold').onclick = () => fold(true)
element('handle').onclick = () => {
  // The window grows to the left, and has the button that closes it under the finger then.
  takeNoPress()
  fold(false)
}
refresh.onclick = async () => {
  refresh.disabled = true
  refresh.classList.add('syncing')
  refresh.title = '正在通过实时连接同步'
  // Whether or not the school answers, the board shows what this PC knows.
  await ask('request-class-data-sync', { modules: ['attendanceToday'] }).catch((error) => console.warn('[leave-board]', error))
  await refreshData()
  refresh.disabled = false
  refresh.classList.remove('syncing')
  refresh.title = '通过实时连接刷新'
}

listen('leave-board-aside', (size) => {
  const [aside, wasAside] = [size > 0, board.classList.contains('aside')]
  if (!aside && !wasAside) return
  if (!wasAside) wasFolded = board.classList.contains('folded')
  board.style.setProperty('--side', `${size}px`)
  board.classList.toggle('aside', aside)
  fold(aside || wasFolded)
})
listen('client-class-data-updated', ({ keys }) => {
  if (keys.includes('attendanceToday') || keys.includes('students')) void refreshData()
})
listen('class-day-changed', () => void refreshData())
void refreshData()

function fold(folded: boolean): void {
  board.classList.toggle('folded', folded)
}

async function refreshData(): Promise<void> {
  const ticket = ++newest
  const [attendance, students] = await Promise.all([known('attendanceToday'), known('students')])
  if (ticket !== newest) return
  const away = awayPupils(attendance, Date.now(), calledAmong(readPupils(students)))
  element('title').textContent = `请假缺勤（${away.length}人）`
  element('pupils').hidden = !away.length
  render(
    away.map(
      ({ name, duration }) => html`<li><b>${jointedName(name)}</b>${duration && html`<span class="pill info">${duration}</span>`}</li>`,
    ),
    element('pupils'),
  )
}

/** What this PC knows of a module. */
async function known(module: ClassDataModule): Promise<unknown> {
  const answer = await ask('get-local-class-data', { module }).catch((error) => console.warn('[leave-board]', error))
  return answer?.success && answer.data
}
