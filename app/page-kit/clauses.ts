import { html } from 'lit-html'

/** A text whose lines end after punctuation where they can, so that no last character stands on a line alone. */
export const clauses = (text: string) =>
  text.split(/(?<=[，。；：！？]”?)(?!”)/).map((clause) => html`<span class="clause">${clause}</span>`)
