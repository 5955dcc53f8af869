import { takeNoPress } from '../../page-kit/take-no-press'

/** A dialog that nobody can put away: it stays until the page takes it back. */
export function createStandingDialog(id: string) {
  const dialog = document.createElement('dialog')
  dialog.id = id
  dialog.className = 'standing'
  let isWanted = false
  dialog.oncancel = (event) => event.preventDefault()
  // The browser closes a dialog at the second Escape, whatever the page says.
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
    },
    hide(): void {
      isWanted = false
      dialog.close()
    },
  }
}
