import { html, render } from 'lit-html'
import { OTHER_SUBJECTS } from '../../shared/subjects'

/** Offers the subjects that have no button of their own; empty when none was chosen. */
export function chooseOtherSubject(): Promise<string> {
  const dialog = document.createElement('dialog')
  dialog.className = 'other-subjects'
  render(
    html`<form method="dialog">
      <header><h2>更多科目</h2><button class="button quiet" value="">关闭</button></header>
      <div class="choices" style="--columns: 5">${OTHER_SUBJECTS.map((subject) => html`<button value=${subject}>${subject}</button>`)}</div>
    </form>`,
    dialog,
  )
  document.body.append(dialog)
  dialog.showModal()
  return new Promise((resolve) => {
    dialog.onclose = () => {
      dialog.remove()
      resolve(dialog.returnValue)
    }
  })
}
