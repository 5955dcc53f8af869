import { html, render } from 'lit-html'
import { listen } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { icon } from '../../../page-kit/icons'
import type { ReceivingStatus } from '../../shared/receiving-status'

const SHOWN_AFTERWARDS_MS = 8000

/** Tells whoever stands here of the files that a teacher sends to this PC. */
export function startReceivedFilesCard(): void {
  const card = element('received-files-card')
  let hiding: ReturnType<typeof setTimeout> | undefined
  /** The card was put away while files arrive: only the end is told then. */
  let putAway = false

  const hide = () => {
    card.hidden = true
  }
  function show({ title, message, progress, terminal }: ReceivingStatus) {
    clearTimeout(hiding)
    if (terminal || progress === 0) putAway = false
    if (putAway) return
    card.hidden = false
    const close = () => {
      putAway = !terminal
      hide()
    }
    render(
      html`
        <h2 class="one-line">${title}</h2>
        <p class="one-line" title=${message}>${message}</p>
        <button class="button quiet icon-only" aria-label="收起" @click=${close}>${icon('close')}</button>
        <div class="progress"><i style="width: ${progress}%"></i></div>`,
      card,
    )
    if (terminal) hiding = setTimeout(hide, SHOWN_AFTERWARDS_MS)
  }
  listen('file-transfer-status', show)
}
