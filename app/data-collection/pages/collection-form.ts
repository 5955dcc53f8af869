import { html, nothing, render } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { answersOf, controlOf, type DataCollectionField, type FormPlace } from '../shared/collection'

/** Draws the questions of a form and keeps what is answered. Goes with collection-form.css. */
export function createCollectionForm(element: HTMLElement, place: FormPlace) {
  let questions: readonly DataCollectionField[] = []
  let entries = new Map<string, readonly string[]>()
  /** The questions that were left open when somebody wanted to submit. */
  let missing: readonly DataCollectionField[] = []
  element.classList.add('questions')

  function enter({ id }: DataCollectionField, next: readonly string[]) {
    entries.set(id, next)
    missing = missing.filter((field) => field.id !== id)
    draw()
  }

  function draw() {
    if (!questions.length) return render(html`<p class="faint">该任务暂无表单项</p>`, element)
    render(questions.map(drawQuestion), element)
  }

  function drawQuestion(field: DataCollectionField, index: number) {
    return html`<fieldset ?data-missing=${missing.includes(field)}>
      <legend>${place === 'window' ? `${index + 1}. ` : nothing}${field.label}${field.required ? html`<em title="必填">*</em>` : nothing}</legend>
      ${drawControl(field)}
    </fieldset>`
  }

  function drawControl(field: DataCollectionField) {
    const control = controlOf(field, place)
    const entered = entries.get(field.id) ?? []
    if (control === 'none') return nothing
    if (control === 'text' || control === 'number') {
      return html`<input class="input" type=${control} step="any" autocomplete="off" placeholder="点击输入内容" aria-label=${field.label}
        .value=${live(entered[0] ?? '')} @input=${({ target }: Event) => enter(field, [(target as HTMLInputElement).value])}>`
    }
    const choose = (option: string) => {
      if (control === 'radio') enter(field, [option])
      else enter(field, entered.includes(option) ? entered.filter((other) => other !== option) : [...entered, option])
    }
    return html`<div class="options">${field.options.map(
      (option) => html`<button type="button" aria-pressed=${entered.includes(option)} @click=${() => choose(option)}>${option}</button>`,
    )}</div>`
  }

  return {
    /** Draws a form anew, and keeps what is entered there in `entered`. */
    show(next: readonly DataCollectionField[], entered: typeof entries = new Map()) {
      questions = next
      entries = entered
      missing = []
      // The fields of the last form would keep what was typed in them.
      render(nothing, element)
      draw()
    },
    /** What is to be sent; questions that still need an answer are marked, and the first of them is brought into view. */
    answers() {
      const answered = answersOf(questions, entries, place)
      missing = answered.missing
      draw()
      element.querySelector('[data-missing]')?.scrollIntoView({ behavior: 'smooth', block: 'nearest' })
      return answered
    },
  }
}
