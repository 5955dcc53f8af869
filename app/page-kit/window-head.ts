import { html, nothing, render } from 'lit-html'
import { assign } from '../desktop/shared/assign'
import { icon } from './icons'

export interface WindowHead {
  /** Stands between the title and what closes the window. */
  beside?: unknown
  close?: () => void
  /** Whether the head has no button that closes the window. */
  stays?: boolean
}

/**
 * Gives a window that the system does not frame its head: the page's title, and what closes it. On a card
 * (card-window.css) it is the card's. Draw it again when something in it has changed. Draws nothing where the page stands
 * within another one.
 */
export function drawWindowHead({ beside = nothing, close = () => window.close(), stays = false }: WindowHead = {}): void {
  if (window.parent !== window) return
  const head = document.querySelector<HTMLElement>('.window-head') ?? createHead()
  render(html`<h1>${document.title}</h1>${beside}${stays ? nothing : closeButton(close)}`, head)
}

function createHead(): HTMLElement {
  const head = assign(document.createElement('header'), { className: 'window-head title-bar handle board' })
  const card = document.getElementById('card')
  if (!card) document.documentElement.classList.add('headed')
  ;(card ?? document.body).prepend(head)
  return head
}

export const closeButton = (close = () => window.close()) =>
  html`<button type="button" class="window-button close no-drag" title="关闭" aria-label="关闭" @click=${close}>${icon('close')}</button>`
