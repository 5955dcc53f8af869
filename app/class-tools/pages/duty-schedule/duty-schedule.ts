/*
 * Shows the week's duty roster as one column per weekday, with a summary and a sync status above
 * it. `followClassData` is given the callbacks: `begin` resets the page, `showDuty` draws an
 * answer, `renderError` a failure. All three set the roster, the summary and the status together,
 * so that none of them keeps what belonged to an earlier state.
 */
import { html, nothing, render } from 'lit-html'
import {
  type AboutPupils,
  followClassData,
  type OwnClass,
  readAboutPupils,
  say,
  showWorking,
  write,
} from '../../../class-data/kit/class-tool'
import { chinaDateTime, chinaWeekday, WEEKDAYS } from '../../../desktop/shared/china-time'
import { refuse } from '../../../desktop/shared/outcome'
import { text } from '../../../desktop/shared/read'
import { element } from '../../../page-kit/element'
import { drawIcons } from '../../../page-kit/icons'
import { insteadOfContent } from '../../../page-kit/instead-of-content'
import { jointedName } from '../../../page-kit/jointed-name'
import { nameLines, nameWidth } from '../../../page-kit/name-width'
import { type WeeklyDutyRow, weeklyDutyRows } from '../../shared/class-posts'

const roster = element('roster')

const { refresh } = followClassData({
  modules: ['weeklyDuty', 'students'],
  read: readAboutPupils('weeklyDuty'),
  begin,
  working: showWorking,
  show: showDuty,
  fail: renderError,
  withoutClass: '缺少班级认证信息，暂时无法加载值日生表。',
  failed: '值日生数据加载失败',
})
// The button uses the `refresh` that `followClassData` returns.
element('refresh').onclick = refresh
drawIcons()

function begin({ classId, className }: OwnClass): void {
  write({
    'class-name': `班级：${className || classId || '待同步'}`,
    'class-id': `班级ID：${classId || '待同步'}`,
    refreshed: '刷新：待同步',
  })
  say('status', '等待同步')
  updateSummary([])
  render(insteadOfContent('broom', '正在加载值日生数据...'), roster)
}

function showDuty(answer: AboutPupils): void {
  if (!answer.success) refuse(text(answer.message) || '值日表暂未同步')
  const rows = weeklyDutyRows(answer, answer.called)
  renderDutyTable(rows)
  updateSummary(rows)
  // An answer without a time of saving counts as read just now.
  write({ refreshed: `刷新：${chinaDateTime(answer.cachedAt ?? Date.now())}` })
  // A stale answer is still drawn in full; only the status tells that it is the local copy.
  if (answer.stale) say('status', '使用本地值日生表')
  else say('status', '值日生表已同步', 'good')
}

function renderDutyTable(rows: readonly WeeklyDutyRow[]): void {
  if (!rows.length) {
    render(insteadOfContent('broom', '当前班级暂无值日生安排。'), roster)
    return
  }
  const today = chinaWeekday(Date.now())
  // Weekdays count from 1 and columns from 0, so weekday 3 stands at index 2.
  const byDay = WEEKDAYS.map((_, index) => rows.filter(({ weekday }) => weekday === index + 1))
  const column = (label: string, index: number) => {
    const own = byDay[index] ?? []
    const isToday = index + 1 === today
    // `nothing` makes lit-html leave the attribute out on other days.
    return html`<section class=${own.length ? '' : 'free'} aria-current=${isToday ? 'date' : nothing}>
      <h3>${label}${isToday ? ' 今天' : ''} <small>${own.length} 人</small></h3>
      ${own.length ? html`<ul>${own.map(({ student, area }) => renderPupil(student, area))}</ul>` : html`<p>未安排</p>`}
    </section>`
  }
  // The longest day sets the number for the whole week, but at least 4: days of 2, 6 and 3 pupils
  // give 6, an otherwise sparse week gives 4.
  const most = Math.max(4, ...byDay.map(({ length }) => length))
  render(html`<div class="week" style=${`--most: ${most}`}>${WEEKDAYS.map(column)}</div>`, roster)
}

function renderPupil(name: string, task: string) {
  // Two widths for the style sheet: the name on one line, and the widest of its lines when it is
  // parted.
  const size = `--flat: ${nameWidth(name)}; --parted: ${Math.max(...nameLines(name).map(nameWidth))}`
  return html`<li><b style=${size}>${jointedName(name)}</b><span title=${task}>${task}</span></li>`
}

function updateSummary(rows: readonly WeeklyDutyRow[]): void {
  // Two rows on Monday and one on Wednesday make 3 人次 over 2 days. A row with weekday 0 counts as
  // an entry but not as a day.
  const days = new Set(rows.map(({ weekday }) => weekday).filter(Boolean))
  write({ week: `本周安排：${rows.length} 人次，覆盖 ${days.size} 天` })
}

function renderError(message: string): void {
  // Takes the place of a roster drawn earlier, and the summary goes back to zero with it.
  render(insteadOfContent('offline', message), roster)
  updateSummary([])
  say('status', '加载失败', 'warn')
}
