/**
 * For the `keydown` of a group of buttons: Left, Right, Home and End choose another one, as a click on it would; in a group
 * that is `aria-orientation="vertical"` Up and Down too.
 */
export function chooseByKey(event: KeyboardEvent): void {
  const group = event.currentTarget as HTMLElement
  const buttons = [...group.querySelectorAll<HTMLButtonElement>('button:enabled')]
  const at = buttons.indexOf(document.activeElement as HTMLButtonElement)
  const last = buttons.length - 1
  const [previous, next] = [at > 0 ? at - 1 : last, at < last ? at + 1 : 0]
  const targets = new Map([
    ['ArrowLeft', previous],
    ['ArrowRight', next],
    ...(group.getAttribute('aria-orientation') === 'vertical'
      ? ([
          ['ArrowUp', previous],
          ['ArrowDown', next],
        ] as const)
      : []),
    ['Home', 0],
    ['End', last],
  ])
  const target = buttons[targets.get(event.key) ?? -1]
  if (at < 0 || !target) return
  event.preventDefault()
  target.focus()
  target.click()
}
