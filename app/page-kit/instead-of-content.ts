import { html } from 'lit-html'
import { type IconName, icon } from './icons'

/** What stands in place of a table or list: that there is nothing, or why it cannot be shown. */
export const insteadOfContent = (name: IconName, message: string) => html`<p class="empty">${icon(name)}<b>${message}</b></p>`
