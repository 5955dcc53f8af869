import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '../../../page-kit/choices'
import { icon } from '../../../page-kit/icons'
import { everything, FILTERS, type InboxFilter, type InboxQuery, RANGES, type TimeRange } from '../../shared/inbox-query'

/** Lets people choose what the list shows. A kind is applied at once, the time and the words when they are confirmed. */
export function createFilterPanel({ query, apply }: { query: () => InboxQuery; apply: (changes: Partial<InboxQuery>) => void }) {
  let range: TimeRange | undefined
  let search: string | undefined

  function submit() {
    const changes = { range: range ?? query().range, search: (search ?? query().search).trim() }
    range = search = undefined
    apply(changes)
  }

  const find = (event: Event) => {
    event.preventDefault()
    const words = (search ?? query().search).trim()
    search = undefined
    apply({ search: words })
  }

  const reset = () => {
    range = search = undefined
    apply(everything)
  }

  return {
    reset,
    draw: (redraw: () => void) => html`
      <div class="fields scroll">
        <form class="search" role="search" @submit=${find}>
          <input class="input" type="search" placeholder="搜索消息..." aria-label="搜索消息" maxlength="100" .value=${live(search ?? query().search)}
            @input=${(event: Event) => {
              search = (event.target as HTMLInputElement).value
            }}>
          <button class="button soft icon-only" title="搜索" aria-label="搜索">${icon('search')}</button>
        </form>
        ${choices('消息类型', Object.entries(FILTERS) as [InboxFilter, string][], { chosen: query().type, choose: (type) => apply({ type }) })}
        ${choices('时间范围', Object.entries(RANGES) as [TimeRange, string][], {
          chosen: range ?? query().range,
          choose(chosen) {
            range = chosen
            redraw()
          },
        })}
      </div>
      <div class="buttons">
        <button class="button soft" @click=${reset}>重置</button>
        <button class="button" @click=${submit}>应用筛选</button>
      </div>`,
  }
}
