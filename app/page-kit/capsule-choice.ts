import { html, render } from 'lit-html'
import { chooseByKey } from './arrow-keys'

export type CapsuleChoice = {
  /** Draws the field anew after the page changed its value or its options, which raises no event. */
  sync: () => void
  dispose: () => void
}

const mounted = new Map<string, CapsuleChoice>()

/**
 * Shows a drop-down field as a row of buttons; the field stays what the page reads, writes and listens to.
 * `labels` are shorter texts for options, by their values. Nothing without such a field, or when it has its buttons already.
 */
export function mount(id: string, labels: Readonly<Record<string, string>> = {}): CapsuleChoice | undefined {
  const field = document.getElementById(id)
  if (!(field instanceof HTMLSelectElement) || mounted.has(id)) return undefined

  const group = document.createElement('div')
  group.className = 'tabs capsule-choice'
  group.dataset.choiceFor = id
  group.setAttribute('role', 'group')
  group.setAttribute('aria-label', field.getAttribute('aria-label') || field.labels[0]?.textContent?.trim() || '切换选项')
  group.addEventListener('keydown', chooseByKey)

  const choose = (value: string) => {
    if (field.value === value) return
    field.value = value
    field.dispatchEvent(new Event('change', { bubbles: true }))
  }

  const sync = () => {
    const focused = [...group.querySelectorAll('button')].find((button) => button === document.activeElement)?.value
    render(
      [...field.options].map(
        ({ value, text, disabled }) =>
          html`<button type="button" value=${value} title=${text} aria-pressed=${value === field.value}
            ?disabled=${disabled || field.disabled} @click=${() => choose(value)}>${labels[value] ?? text}</button>`,
      ),
      group,
    )
    // New options take over the old buttons: the focus goes with its option, not with its place.
    if (focused === undefined) return
    const buttons = [...group.querySelectorAll<HTMLButtonElement>('button:enabled')]
    const target = buttons.find(({ value }) => value === focused) ?? buttons.find(({ value }) => value === field.value)
    target?.focus({ preventScroll: true })
  }

  const dispose = () => {
    mounted.delete(id)
    field.removeEventListener('change', sync)
    group.remove()
  }

  field.hidden = true
  field.tabIndex = -1
  field.setAttribute('aria-hidden', 'true')
  field.after(group)
  field.addEventListener('change', sync)
  const choice = { sync, dispose }
  mounted.set(id, choice)
  sync()
  return choice
}

export function syncAll(): void {
  for (const { sync } of mounted.values()) sync()
}
