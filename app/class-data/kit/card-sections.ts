import { html, nothing } from 'lit-html'
import type { Box } from '../../page-kit/box'
import { fitCards } from '../shared/card-grid'
import { inNumberOrder, type Pupil } from '../shared/pupils'

/** Pupils as cards under titles, by number, all of them on view at once; without a title, all together. Goes with seat-chart.css. */
export function cardSections(sections: readonly { name?: string; pupils: readonly Pupil[] }[], box: Box, card: (pupil: Pupil) => unknown) {
  const headings = sections.some(({ name }) => name)
  const sizes = sections.map(({ pupils }) => pupils.length)
  const { across, columns, cardHeight } = fitCards(box, sizes, { headings })
  return html`<div class="card-sections" style="--across: ${across}; --columns: ${columns}; --card-height: ${cardHeight}">
    ${sections.map(
      ({ name, pupils }) => html`<section>
        ${name ? html`<h3><span class="one-line" title=${name}>${name}</span><small>${pupils.length}人</small></h3>` : nothing}
        <div class="cards">${inNumberOrder(pupils).map(card)}</div>
      </section>`,
    )}
  </div>`
}
