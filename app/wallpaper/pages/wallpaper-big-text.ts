import { bigTextDisplayText, type DynamicDesktopBigText } from '../../display-settings/shared/big-text'
import { pixelsIn } from '../../page-kit/box'

// The slogan across the wallpaper, as the wallpaper and the settings' previews draw it; goes with wallpaper-big-text.css.
// The page brings a frame of the class `big-text`, and in it a paragraph for the text.

/** What each text was last fitted to. Layouts are gone over often, and measuring costs them much. */
const fitted = new WeakMap<HTMLElement, string>()

/** Gives the slogan its words and colours. */
export function apply(frame: HTMLElement, copy: HTMLElement, bigText: DynamicDesktopBigText): void {
  const text = bigTextDisplayText(bigText)
  if (copy.textContent !== text) copy.textContent = text
  frame.dataset.background = bigText.backgroundMode
  frame.style.color = bigText.color
  frame.style.backgroundColor = bigText.backgroundMode === 'custom' ? bigText.backgroundColor : 'transparent'
}

/** Makes the slogan as large as its frame allows, in whole pixels up to `most`. */
export function fit(frame: HTMLElement, copy: HTMLElement, most: number): void {
  const { width, height } = pixelsIn(frame)
  const wanted = JSON.stringify([width, height, most, copy.textContent])
  if (width < 1 || height < 1 || fitted.get(copy) === wanted) return

  let [low, high] = [1, most]
  while (low < high) {
    const size = Math.ceil((low + high) / 2)
    copy.style.fontSize = `${size}px`
    if (copy.scrollWidth <= width + 1 && copy.scrollHeight <= height + 1) low = size
    else high = size - 1
  }
  copy.style.fontSize = `${low}px`
  fitted.set(copy, wanted)
}
