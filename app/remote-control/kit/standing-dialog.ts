import { takeNoPress } from '../../page-kit/take-no-press'

/** Those further down lie above the others. */
const RANKS = ['app-lock', 'remote-shutdown'] as const

/** A dialog that nobody can put away: it stays until the page takes it back. */
export function createStandingDialog(rank: (typeof RANKS)[number]) {
  const dialog = document.createElement('dialog')
  dialog.id = rank
  dialog.className = 'standing'
  let isWanted = false
  dialog.oncancel = (event) => event.preventDefault()
  // The browser closes one at the second Escape, whatever the page says.
  dialog.onclose = () => {
    if (isWanted && !dialog.open) dialog.showModal()
  }
  document.body.append(dialog)

  return {
    dialog,
    show(): void {
      isWanted = true
      if (dialog.open) return
      takeNoPress()
      dialog.showModal()
      for (const above of RANKS.slice(RANKS.indexOf(rank) + 1)) {
        const other = document.querySelector<HTMLDialogElement>(`#${above}[open]`)
        other?.close()
        other?.showModal()
      }
    },
    hide(): void {
      isWanted = false
      dialog.close()
    },
  }
}
