import { html, render } from 'lit-html'
import { icon } from './icons'

/** Gives a window that the system does not frame its head: the page's title, and what closes it. Nothing within another page. */
export function drawWindowHead(): void {
  if (window.parent !== window) return
  const head = Object.assign(document.createElement('header'), { className: 'window-head title-bar handle board' })
  render(html`<h1>${document.title}</h1>${closeButton()}`, head)
  document.documentElement.classList.add('headed')
  document.body.prepend(head)
}

export const closeButton = (close = () => window.close()) =>
  html`<button type="button" class="window-button close no-drag" title="关闭" aria-label="关闭" @click=${close}>${icon('close')}</button>`
