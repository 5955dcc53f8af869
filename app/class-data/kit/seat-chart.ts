import { html } from 'lit-html'
import type { Box } from '../../page-kit/box'
import type { SeatPlan, SeatTile } from '../shared/seat-plan'
import { layout } from '../shared/student-seat-fit'

const ROW_LABELS = 42
const PODIUM = 34
/** How much height a seat's number takes from the name on a card. Where the card has less room, both get smaller. */
const NUMBER = 8

/**
 * Draws a class as it sits, as large as its box allows. Plain data in and no channels, so that isolated pages and the
 * wallpaper draw it too; goes with seat-chart.css. `planSeats` and `seatPupils` make the plan, `fillBox` tells the box,
 * and `card` draws whoever sits somewhere: mostly a `pupilCard`.
 */
export function seatChart<Who extends { name: string; number: string }>(
  plan: SeatPlan<Who>,
  { box, card }: { box: Box; card: (who: Who, title: string) => unknown },
) {
  const { rows, cols, tracks, podium, seated, tiles } = plan
  const fit = layout({
    width: Math.max(1, box.width - ROW_LABELS),
    height: Math.max(1, box.height),
    columns: cols,
    rows,
    aisles: tracks.length - cols,
    otherHeight: podium === 'inside' ? 0 : PODIUM,
    detailHeight: seated.some(({ who }) => who.number) ? NUMBER : 0,
  })
  // All seats are alike, as in the room; a long name makes itself smaller instead of its column wider.
  const columns = tracks.map((col) => (col ? 'minmax(calc(44 * var(--unit)), 1fr)' : `calc(${fit.aisleWidth} * var(--unit))`))
  const style = `--name-size: ${fit.fontSize}; --gap: ${fit.gap}; grid-template-columns: calc(${ROW_LABELS} * var(--unit)) ${columns.join(' ')};
    grid-template-rows: repeat(${rows}, minmax(calc(36 * var(--unit)), 1fr))`
  const mark = html`<p class="podium" aria-label=${`讲台在${podium === 'top' ? '上' : '下'}方，第1排靠近讲台`}>讲台</p>`
  return html`<div class="seat-chart" style="--rows: ${rows}; --cols: ${cols}">
    ${podium === 'top' ? mark : null}
    <div class="seats" style=${style}>${tiles.map((tile) => drawTile(tile, card))}</div>
    ${podium === 'bottom' ? mark : null}
  </div>`
}

function drawTile<Who>(tile: SeatTile<Who>, card: (who: Who, title: string) => unknown) {
  const place = `grid-area: ${tile.row} / ${tile.column.replace(' / ', ` / ${tile.row + 1} / `)}`
  switch (tile.kind) {
    case 'seat':
      return html`<div class="seat" style=${place}>${
        tile.who === undefined ? html`<div class="no-pupil" title=${tile.title}>空位</div>` : card(tile.who, tile.title)
      }</div>`
    case 'aisle':
      return html`<div class="aisle" style=${place} aria-label=${tile.title}>${tile.label}</div>`
    default:
      return html`<div class=${tile.kind} style=${place}>${tile.label}</div>`
  }
}
