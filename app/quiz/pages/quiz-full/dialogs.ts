import { html, nothing, render, type TemplateResult } from 'lit-html'
import { icon } from '../../../page-kit/icons'
import { endDialog } from '../../../page-kit/take-no-press'
import type { QuizConsole } from './quiz-console'

export interface QuizDialog {
  open(): void
  /** Opens the dialog again after another one, and keeps what that one has said. */
  reopen(): void
  /** For a press that only closes it. */
  cancel(): void
  /** For when its work is done, or the class has changed. */
  close(): void
  isOpen(): boolean
  element: HTMLDialogElement
}

export type Dialogs = ReturnType<typeof createDialogs>

/** The console's dialogs. What goes wrong is said in the one that is open: it covers the console's own line. */
export function createDialogs({ state, say }: Pick<QuizConsole, 'state' | 'say'>) {
  const all: { dialog: QuizDialog; draw: () => void }[] = []

  /** `beside` stands in the line of the title. */
  function add(id: string, title: string, content: () => TemplateResult, closed = () => {}, beside = (): unknown => nothing): QuizDialog {
    const element = document.createElement('dialog')
    element.id = id
    element.setAttribute('aria-labelledby', `${id}-title`)
    document.body.append(element)
    const draw = () => {
      const { text, isError } = state.notice
      render(
        html`
          <header>
            <h2 id="${id}-title">${title}</h2>
            <div class="grow">${beside()}</div>
            <button type="button" class="window-button" aria-label="关闭" @click=${() => element.close()}>${icon('close')}</button>
          </header>
          ${content()}
          <p class="notice ${isError ? 'danger' : ''}" role="status" ?hidden=${!text}>${text}</p>`,
        element,
      )
    }
    element.addEventListener('close', closed)
    function reopen(): void {
      if (element.open) return
      draw()
      element.showModal()
    }
    const dialog: QuizDialog = {
      element,
      open() {
        if (!element.open) say('')
        reopen()
      },
      reopen,
      cancel: () => element.close(),
      close: () => endDialog(element),
      isOpen: () => element.open,
    }
    all.push({ dialog, draw })
    return dialog
  }

  return {
    add,
    draw(): void {
      for (const { dialog, draw } of all) if (dialog.isOpen()) draw()
    },
    closeAll(): void {
      for (const { dialog } of all) dialog.close()
    },
    isAnyOpen: () => all.some(({ dialog }) => dialog.isOpen()),
  }
}
