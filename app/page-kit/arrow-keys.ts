/** For the `keydown` of a group of buttons: Left, Right, Home and End choose another one, as a click on it would. */
export function chooseByKey(event: KeyboardEvent): void {
  const buttons = [...(event.currentTarget as HTMLElement).querySelectorAll<HTMLButtonElement>('button:enabled')]
  const at = buttons.indexOf(document.activeElement as HTMLButtonElement)
  const last = buttons.length - 1
  const targets = new Map([
    ['ArrowLeft', at > 0 ? at - 1 : last],
    ['ArrowRight', at < last ? at + 1 : 0],
    ['Home', 0],
    ['End', last],
  ])
  const target = buttons[targets.get(event.key) ?? -1]
  if (at < 0 || !target) return
  event.preventDefault()
  target.focus()
  target.click()
}
