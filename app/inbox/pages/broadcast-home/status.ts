import { html, nothing } from 'lit-html'

/** How a change of the settings went. */
export type Status = { tone: 'good' | 'info' | 'warn' | 'bad'; text: string }

/** The style of each tone: only what did not go well stands in a box. */
const LOOKS = { good: 'good', info: 'plain', warn: 'notice warn', bad: 'notice danger' }

export const drawStatus = (status: Status | undefined) =>
  status ? html`<p class=${LOOKS[status.tone]} role="status">${status.text}</p>` : nothing
