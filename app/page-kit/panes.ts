import { chooseByKey } from './arrow-keys'
import { element } from './element'

/**
 * Shows one pane of a page at a time, by tabs that stand in the page's own markup:
 * `<div id="panes" class="tabs"><button aria-controls="register">日常考勤</button>…`. Begins with the first one.
 */
export function createPanes(tabs: HTMLElement, shown: (pane: string) => void = () => {}) {
  const buttons = [...tabs.querySelectorAll<HTMLButtonElement>('[aria-controls]')]
  const paneOf = (button: HTMLButtonElement) => button.getAttribute('aria-controls') ?? ''

  function show(pane: string) {
    for (const button of buttons) {
      const isShown = paneOf(button) === pane
      button.ariaSelected = `${isShown}`
      button.tabIndex = isShown ? 0 : -1
      element(paneOf(button)).hidden = !isShown
    }
    shown(pane)
  }

  tabs.setAttribute('role', 'tablist')
  tabs.addEventListener('keydown', chooseByKey)
  for (const button of buttons) {
    button.type = 'button'
    button.setAttribute('role', 'tab')
    element(paneOf(button)).setAttribute('role', 'tabpanel')
    button.onclick = () => button.ariaSelected === 'true' || show(paneOf(button))
  }
  const [first] = buttons
  if (first) show(paneOf(first))
  return { show }
}
