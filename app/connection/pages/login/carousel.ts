import { html, render } from 'lit-html'
import { element } from '../../../page-kit/element'

const slideMilliseconds = 8000

export function createCarousel() {
  const carousel = element('carousel')
  const dialog = element('wallpaper-dialog') as HTMLDialogElement
  const slides = [...carousel.querySelectorAll('article')]
  const stillness = matchMedia('(prefers-reduced-motion: reduce)')
  let shown = 0
  let focused = false
  let timer = 0

  function show(index: number) {
    shown = (index + slides.length) % slides.length
    for (const slide of slides) slide.hidden = slide !== slides[shown]
    render(
      slides.map(
        (slide, place) =>
          html`<button type="button" aria-label=${`第${place + 1}页：${slide.ariaLabel}`} aria-current=${place === shown}
            @click=${(event: MouseEvent) => choose(place, event)}></button>`,
      ),
      element('dots'),
    )
    waitForNext()
  }

  function choose(index: number, event?: MouseEvent) {
    show(index)
    element('announcement').textContent = `第${shown + 1}页，共${slides.length}页：${slides[shown]?.ariaLabel}`
    if (event) releaseFocus(event)
  }

  /** Waits for the next slide. Call whenever something changes that stops the carousel. */
  function waitForNext() {
    clearTimeout(timer)
    if (stillness.matches || focused || document.hidden || dialog.open) return
    timer = window.setTimeout(() => show(shown + 1), slideMilliseconds)
  }

  carousel.addEventListener('focusin', () => {
    focused = true
    waitForNext()
  })
  carousel.addEventListener('focusout', (event) => {
    focused = carousel.contains(event.relatedTarget as Node | null)
    waitForNext()
  })
  carousel.addEventListener('keydown', ({ key }) => {
    if (key === 'ArrowLeft') choose(shown - 1)
    if (key === 'ArrowRight') choose(shown + 1)
  })
  stillness.addEventListener('change', waitForNext)
  document.addEventListener('visibilitychange', waitForNext)

  element('preview').onclick = (event) => {
    releaseFocus(event)
    dialog.showModal()
    waitForNext()
  }
  element('close-preview').onclick = () => dialog.close()
  dialog.onclose = waitForNext

  show(0)
}

/** Takes the focus from a button that was pressed by hand, because it would stop the carousel. Whoever came by keyboard needs it. */
function releaseFocus(event: MouseEvent) {
  if (event.detail > 0) (event.currentTarget as HTMLElement).blur()
}
