import { html, nothing, render } from 'lit-html'
import { listen, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { takeNoPress } from '../../../page-kit/take-no-press'
import type { Unregistered } from '../../shared/channels'

const close = () => tell('close-unregistered')

const line = (label: string, value: string) => (value ? html`<dt>${label}</dt><dd>${value}</dd>` : nothing)

const named = (label: string, names: readonly string[], kind: string) =>
  names.length
    ? html`<dt>${label}</dt><dd class="names ${kind}">${names.map((name, index) => html`<span>${name}${index < names.length - 1 ? '、' : ''}</span>`)}</dd>`
    : nothing

const drawList = ({ what, stored, reason, refused, unconfirmed }: Unregistered) => html`<section>
  <dl>
    ${line('登记内容', stored ? `${what}，已登记${stored}人` : what)}
    ${line('原因', reason)} ${named('未登记', refused, 'refused')} ${named('未确认', unconfirmed, 'unconfirmed')}
  </dl>
</section>`

listen('unregistered', (lists) => {
  const count = lists.reduce((sum, { refused, unconfirmed }) => sum + refused.length + unconfirmed.length, 0)
  render(
    html`<header class="handle"><h1>${count ? `有${count}名学生没有登记成功` : '登记没有完成'}</h1></header>
      <div class="lists scroll">${lists.map(drawList)}</div>
      <footer><button class="button" @click=${close}>知道了</button></footer>`,
    element('card'),
  )
  takeNoPress()
})
window.onkeydown = ({ key }) => {
  if (key === 'Escape') close()
}
