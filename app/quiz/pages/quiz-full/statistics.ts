import { html, nothing, type TemplateResult } from 'lit-html'
import { answersOf, type DistributionRow, type Figures } from '../../shared/distribution'

// How the class has answered, as it reads that from the last row.

/** Pupils may give as many numbers as there are pupils, and long ones. So many columns stand side by side, with so many letters below. */
const MOST_COLUMNS = 10
const MOST_LETTERS = 36

const nameOf = ({ isMost, correct }: DistributionRow) => `${isMost ? 'most' : ''} ${correct ? 'correct' : ''}`

/** How many have answered, and how many are right. */
export const counts = ({ total, expected, unanswered, unit, correct }: Figures): TemplateResult => html`
  <p class="counts">
    <span class="spoken">实时统计</span>
    <b>${total}</b><span> / ${expected} ${unit}</span>
    <span>未答 ${unanswered} ${unit}</span>
    <span ?hidden=${!correct}>${correct}</span>
  </p>`

/** The figures above the question, wherever the main window does not show them. */
export const statisticsBar = (figures: Figures): TemplateResult => {
  const { unit, correct, distribution } = figures
  return html`
    ${counts(figures)}
    <ul id="option-bars" ?data-marked=${!!correct}>
      ${distribution.map(
        (row) => html`
          <li class=${nameOf(row)}>
            <b>${row.label}</b><span>${row.count}${unit} · ${row.percent}%</span>
            <div><i style="width: ${row.percent}%"></i></div>
          </li>`,
      )}
    </ul>`
}

/** Where the question itself is elsewhere, on paper or on the board: the answers have the room. */
export const answerColumns = ({ unit, correct, distribution }: Figures): TemplateResult => {
  const most = Math.max(1, ...distribution.map(({ count }) => count))
  const longest = Math.max(1, ...distribution.map(({ label }) => label.length))
  const isCrowded = distribution.length > MOST_COLUMNS || distribution.length * (longest + 1.5) > MOST_LETTERS
  return html`
   <ul class=${isCrowded ? 'cells' : 'columns'} ?data-marked=${!!correct} aria-label="选项分布"
     style="--longest: ${longest}">
    ${distribution.map(
      (row) => html`
        <li class=${nameOf(row)}>
          <span>${row.count}<small>${unit}</small></span>
          <i style="--share: ${row.count / most}"></i>
          <b>${row.label}</b>
        </li>`,
    )}
  </ul>`
}

/** The list of who has answered what, and who has not yet. */
export const answerList = ({ item }: Figures): TemplateResult =>
  item
    ? html`
      <ul id="answer-list">
        ${answersOf(item).map(
          ({ name, person, answer }) => html`
            <li><span>${name}${person && html` · ${person}`}</span><b class=${answer ? nothing : 'none'}>${answer || '未答'}</b></li>`,
        )}
      </ul>`
    : html`<p>开始收答后，这里是每人的答案。</p>`
