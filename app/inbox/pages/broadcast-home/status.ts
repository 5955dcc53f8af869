import { html, nothing } from 'lit-html'

/** How a setting went. */
export type Status = { tone: 'good' | 'info' | 'warn' | 'bad'; text: string }

/** What went well is plain text. */
const LOOKS = { good: 'good', info: 'plain', warn: 'notice warn', bad: 'notice danger' }

export const drawStatus = (status: Status | undefined) =>
  status ? html`<p class=${LOOKS[status.tone]} role="status">${status.text}</p>` : nothing
