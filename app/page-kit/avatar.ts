import { html } from 'lit-html'

/** A person's picture; until it has come, or without one, the first character of the name. */
export function avatar(name: string, picture: string) {
  const show = ({ target }: Event) => {
    ;(target as HTMLElement).hidden = false
  }
  return html`<span class="avatar">${[...name.trim()][0] ?? '师'}${picture && html`<img hidden alt="" src=${picture} @load=${show}>`}</span>`
}
