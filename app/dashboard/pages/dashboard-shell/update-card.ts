import { html, render } from 'lit-html'
import { listen, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { icon } from '../../../page-kit/icons'
import { hearTools } from './tools'
import { type UpdateStep, updateSteps } from './update-steps'

/** Says in the header how an update of the client comes along; whoever wants to do something about it opens the card there. */
export function startUpdateCard(): void {
  const card = element('update-card')
  const line = element('update-line')
  let version = ''
  /** Somebody waits to see an update, and nothing is known of one yet. */
  let isAwaited = false

  function open(isOpen: boolean) {
    card.hidden = !isOpen
    line.ariaExpanded = String(isOpen)
  }
  const hide = () => open(false)
  line.onclick = () => open(card.hidden)
  hearTools('dashboard-show-update', () => {
    isAwaited = true
  })
  const postpone = () => {
    tell('postpone-update')
    hide()
  }
  function act(does: NonNullable<UpdateStep['next']>['does']) {
    if (does === 'close') return hide()
    tell(does)
    if (does === 'download-update') show(updateSteps['download-progress']({ percent: 0 }))
  }

  function show(step: UpdateStep) {
    const { title, message, progress, next, waiting, later, isNothing } = step
    version = step.version ?? version
    line.hidden = isNothing === true
    if (isAwaited) open(true)
    isAwaited = false
    render(html`${icon('info')}${title} ${version}`, line)
    render(
      html`
        <h2>${title} <small class="faint">${version}</small></h2>
        <p>${message}</p>
        ${progress === undefined ? null : html`<div class="amount"><div class="progress"><i style="width: ${progress}%"></i></div><span class="numbers">${progress}%</span></div>`}
        <div class="buttons">
          ${later && html`<button class="button quiet" @click=${postpone}>${later}</button>`}
          ${next ? html`<button class="button" @click=${() => act(next.does)}>${next.label}</button>` : html`<button class="button" disabled>${waiting}</button>`}
        </div>`,
      card,
    )
  }

  for (const name of Object.keys(updateSteps) as (keyof typeof updateSteps)[]) {
    listen(name, (news?: unknown) => show(updateSteps[name](news)))
  }
}
