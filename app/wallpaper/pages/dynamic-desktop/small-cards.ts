import { html, render } from 'lit-html'
import { CARDS, moduleName, SIDE_MODULES } from '../../../display-settings/shared/desktop-modules'

/** The small cards are all made alike. */
export const addSmallCards = (grid: HTMLElement) =>
  render(
    SIDE_MODULES.map(
      (id) => html`<section class="module" data-module=${id}>
        <h2><span data-icon=${CARDS[id].icon}></span>${moduleName(id)}</h2>
        <div id="${id}Body" class="body"></div>
        <p id="${id}Page" class="page-number"></p>
      </section>`,
    ),
    grid,
  )
