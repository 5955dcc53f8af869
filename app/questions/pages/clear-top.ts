/** Lets the page's header reach as far down as banners cover it, so that the question begins below them. */
export function clearTop(height: number): void {
  const header = document.querySelector<HTMLElement>('body > header')
  if (header) header.style.minHeight = `${Math.max(0, height - header.offsetTop)}px`
}
