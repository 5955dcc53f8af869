import { html, render } from 'lit-html'

type Words = {
  title?: string
  /** What the button says that agrees. */
  yes?: string
  no?: string
  /** Marks what cannot be taken back. */
  danger?: boolean
}

// The browser's own alert, confirm and prompt would stop every window of the client at once.

/** Tells something that has to be seen; resolves when it was closed. */
export async function showMessage(text: string, words: Words = {}) {
  await open(text, { yes: '知道了', ...words })
}

/** True when agreed to; closing the dialog in any other way is a no. */
export async function askConfirm(text: string, words: Words = {}) {
  return (await open(text, { yes: '确定', no: '取消', ...words })) !== null
}

/** Asks for a text. Null when people have closed the dialog without agreeing. */
export function askText(text: string, entry: Words & { value?: string; placeholder?: string; longest?: number } = {}) {
  return open(
    text,
    { yes: '确定', no: '取消', ...entry },
    html`<input class="input" name="text" autocomplete="off" aria-label=${text} .defaultValue=${entry.value ?? ''}
      placeholder=${entry.placeholder ?? ''} maxlength=${entry.longest ?? 500}>`,
  )
}

let toast: HTMLElement | undefined

/** Shows a short message that disappears by itself and waits for nobody. */
export function showToast(text: string, { danger = false, milliseconds = 3000 } = {}) {
  toast?.remove()
  const shown = document.createElement('div')
  shown.className = danger ? 'toast danger' : 'toast'
  shown.setAttribute('role', danger ? 'alert' : 'status')
  shown.textContent = text
  // An open dialog covers everything else on the page, so the message has to stand in it.
  const dialogs = document.querySelectorAll('dialog[open]')
  ;(dialogs[dialogs.length - 1] ?? document.body).append(shown)
  setTimeout(() => shown.remove(), milliseconds)
  toast = shown
}

/** Resolves to the entered text (empty without an entry), or to null when not agreed. */
function open(text: string, words: Words, entry?: unknown): Promise<string | null> {
  const dialog = document.createElement('dialog')
  render(
    html`
      ${words.title ? html`<h2>${words.title}</h2>` : null}
      <p>${text}</p>
      <form method="dialog" style="display: contents">
        ${entry}
        <div class="buttons">
          ${words.no ? html`<button class="button soft" type="button" @click=${() => dialog.close()}>${words.no}</button>` : null}
          <button class=${words.danger ? 'button danger' : 'button'} value="yes" ?autofocus=${!entry && !words.danger}>${words.yes}</button>
        </div>
      </form>`,
    dialog,
  )
  document.body.append(dialog)
  dialog.showModal()
  const input = dialog.querySelector('input')
  input?.select()

  return new Promise((resolve) => {
    dialog.onclose = () => {
      dialog.remove()
      resolve(dialog.returnValue === 'yes' ? (input?.value ?? '') : null)
    }
  })
}
