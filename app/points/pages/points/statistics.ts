import { html, nothing, render } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { failure } from '../../../desktop/shared/outcome'
import { ask, tell, textForPeople } from '../../../page-kit/channels'
import { showToast } from '../../../page-kit/dialogs'
import { icon } from '../../../page-kit/icons'
import { jointedName } from '../../../page-kit/jointed-name'
import {
  dateFault,
  type PointPeriodFilters,
  type PointPeriodStatistics,
  type PointsRow,
  RANGES,
  SORTS,
  START_FILTERS,
} from '../../shared/points-statistics'

const FILTERS = { periodId: '积分周期', view: '统计范围', category: '积分分类', sortBy: '排行排序' } as const
type Filter = keyof typeof FILTERS

/** Who has how many points in a period. Read anew whenever it is opened, and when somebody gets or loses some. */
export function createStatistics(pane: HTMLElement) {
  let classId = ''
  let isShown = false
  let filters = START_FILTERS
  /** The filter whose choices are on view. */
  let open: Filter | undefined
  let known: PointPeriodStatistics | undefined
  /** What the last answer offered to choose from. */
  let offered: Pick<PointPeriodStatistics, 'categories' | 'periods'> = NOTHING_OFFERED
  let status = ''
  let loading = false
  let newest = 0

  /** Reads the statistics. What is shown stays until the answer comes, unless other filters were chosen. */
  async function load(): Promise<void> {
    const ticket = ++newest
    const fault = classId ? dateFault(filters) : '请先完成班级登录后再查看积分统计。'
    loading = !fault
    if (fault) known = undefined
    status = fault || (known ? '' : '正在加载积分统计…')
    draw()
    if (fault) return
    const answer = await ask('get-point-periods', { classId, filters }).catch((error) =>
      failure(textForPeople(error) || '积分统计加载失败，请重试'),
    )
    if (ticket !== newest) return
    loading = false
    if (answer.success) known = answer.data
    else if (known?.ranking.length) showToast(answer.message, { danger: true })
    status = answer.success ? '' : answer.message
    draw()
  }

  function choose(next: Partial<PointPeriodFilters>) {
    filters = { ...filters, ...next }
    // After the choice of a week, a month or dates of one's own, the dates are still to be entered.
    if (!('view' in next && next.view !== 'period') && !Object.keys(next).some(isDate)) leave()
    known = undefined
    void load()
  }

  /** Closes the choices, and gives the focus back to their button. */
  function leave() {
    if (!open) return
    pane.querySelector<HTMLElement>('[aria-expanded="true"]')?.focus()
    toggle()
  }

  function toggle(filter?: Filter) {
    open = filter === open ? undefined : filter
    draw()
  }

  function optionsOf(filter: Filter): [value: string, label: string][] {
    if (filter === 'view') return Object.entries(RANGES)
    if (filter === 'sortBy') return Object.entries(SORTS)
    if (filter === 'category') return [['', '全部分类'], ...offered.categories.map((name): [string, string] => [name, name])]
    const ended = offered.periods.map(({ id, name }): [string, string] => [id, `${name}（已结束）`])
    return [['current', '当前周期'], ['all', '全部历史'], ...ended]
  }

  function draw() {
    if (known) offered = known
    render(
      html`
        <header @keydown=${({ key }: KeyboardEvent) => key === 'Escape' && leave()}>
          ${(Object.keys(FILTERS) as Filter[]).map(drawFilter)}
          <span class="grow"></span>
          <button type="button" class="button soft icon-only" aria-label="刷新" title="刷新" ?disabled=${loading} @click=${load}>${icon('refresh')}</button>
          ${open ? drawChoices(open) : nothing}
        </header>
        <div class="scroll" role="region" aria-label="积分榜明细" aria-busy=${loading} tabindex="0">
          ${known?.ranking.length ? drawTables(known.ranking) : html`<p class="empty" role="status">${icon('chart')}<b>${status || '当前条件下暂无积分记录'}</b></p>`}
        </div>
        <footer>
          ${known?.ranking.length ? drawSummary(known.summary) : nothing}
          <span class="grow"></span>
          <button type="button" class="button" @click=${() => tell('open-ranking')}>${icon('trophy')}积分排行榜</button>
        </footer>`,
      pane,
    )
  }

  function drawFilter(filter: Filter) {
    const label = optionsOf(filter).find(([value]) => value === filters[filter])?.[1] ?? FILTERS[filter]
    const { startDate, endDate } = known?.range ?? { startDate: '', endDate: '' }
    const title = `${FILTERS[filter]}：${label}${filter === 'view' && startDate ? `，${startDate} 至 ${endDate}` : ''}`
    return html`<button type="button" class="button soft filter" title=${title} aria-label=${title} aria-expanded=${open === filter}
      @click=${() => toggle(filter)}>${label}${icon('down')}</button>`
  }

  function drawChoices(filter: Filter) {
    const date = (name: 'anchor' | 'startDate' | 'endDate', label: string) => html`<label class="field"><span>${label}</span>
      <input class="input" type="date" .value=${live(filters[name])} @change=${({ target }: Event) => choose({ [name]: (target as HTMLInputElement).value })}></label>`
    return html`<div class="filter-choices">
      <div class="options" role="group" aria-label=${FILTERS[filter]}>
        ${optionsOf(filter).map(
          ([value, label]) =>
            html`<button type="button" aria-pressed=${value === filters[filter]} @click=${() => choose({ [filter]: value })}>${label}</button>`,
        )}
      </div>
      ${
        filter !== 'view' || filters.view === 'period'
          ? nothing
          : html`<div class="dates">${
              filters.view === 'custom' ? [date('startDate', '开始日期'), date('endDate', '结束日期')] : date('anchor', '周或月内日期')
            }</div>`
      }
    </div>`
  }

  function drawTables(ranking: readonly PointsRow[]) {
    const half = Math.ceil(ranking.length / 2)
    return html`<div class="tables">${[ranking.slice(0, half), ranking.slice(half)].filter(({ length }) => length).map(drawTable)}</div>`
  }

  function drawTable(rows: readonly PointsRow[]) {
    return html`<table aria-label="积分排名 ${rows[0]?.place} 至 ${rows[rows.length - 1]?.place}">
      <thead><tr><th>排名</th><th>学生</th><th>加分</th><th>扣分</th><th>记录数</th><th>${totalName()}</th></tr></thead>
      <tbody>
        ${rows.map(
          ({ place, name, earned, earnedCount, deducted, deductedCount, records, total }) => html`<tr>
            <td>${place}</td>
            <th scope="row"><span title=${name}>${jointedName(name)}</span></th>
            <td>${earned}<small>${earnedCount} 次</small></td>
            <td>${deducted}<small>${deductedCount} 次</small></td>
            <td>${records}</td>
            <td><b>${total}</b></td>
          </tr>`,
        )}
      </tbody>
    </table>`
  }

  const totalName = () => (filters.periodId === 'all' ? '历史净积分' : '评比积分')

  function drawSummary({ students, added, deducted, records, net, base }: PointPeriodStatistics['summary']) {
    const last = filters.periodId === 'all' ? (['历史净积分', net] as const) : (['基础分', base] as const)
    const figures = [['加分', added], ['扣分', deducted], ['记录数', records], last] as const
    return html`<p aria-label="全班积分合计">
      <span>合计 · ${students} 人</span>${figures.map(([label, figure]) => html`<span>${label} <b>${figure ?? '—'}</b></span>`)}
    </p>`
  }

  document.addEventListener('pointerdown', ({ target }) => {
    if (open && !(target as Element).closest('#statistics > header')) toggle()
  })

  return {
    show(on: boolean) {
      isShown = on
      open = undefined
      if (on) void load()
    },
    refresh: async () => void (isShown && (await load())),
    /** Says whose points these are now. */
    of(next: string) {
      if (next === classId) return
      classId = next
      filters = START_FILTERS
      known = undefined
      offered = NOTHING_OFFERED
      if (isShown) void load()
    },
  }
}

const NOTHING_OFFERED = { categories: [], periods: [] }

const isDate = (name: string) => ['anchor', 'startDate', 'endDate'].includes(name)
