import { html, render } from 'lit-html'
import { listen, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { type UpdateStep, updateSteps } from './update-steps'

/** Shows how an update of the client comes along, without standing in anybody's way. */
export function startUpdateCard(): void {
  const card = element('update-card')
  let version = ''

  const hide = () => {
    card.hidden = true
  }
  function act(does: NonNullable<UpdateStep['next']>['does']) {
    if (does === 'close') return hide()
    tell(does)
    if (does === 'download-update') show(updateSteps['download-progress']({ percent: 0 }))
  }

  function show(step: UpdateStep) {
    const { title, message, progress, next, waiting, later } = step
    version = step.version ?? version
    card.hidden = false
    render(
      html`
        <h2>${title} <small class="faint">${version}</small></h2>
        <p>${message}</p>
        ${progress === undefined ? null : html`<div class="amount"><div class="progress"><i style="width: ${progress}%"></i></div><span class="numbers">${progress}%</span></div>`}
        <div class="buttons">
          ${later && html`<button class="button quiet" @click=${hide}>${later}</button>`}
          ${next ? html`<button class="button" @click=${() => act(next.does)}>${next.label}</button>` : html`<button class="button" disabled>${waiting}</button>`}
        </div>`,
      card,
    )
  }

  for (const name of Object.keys(updateSteps) as (keyof typeof updateSteps)[]) {
    listen(name, (news?: unknown) => show(updateSteps[name](news)))
  }
}
