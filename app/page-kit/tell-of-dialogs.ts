import { hearWindow, isHost, postTo } from './window-messages'

// In a frame a dialog darkens only that frame. Its host is told, to darken the rest of the window.

if (window.parent && window.parent !== window) {
  let told = false
  const look = () => {
    const isOpen = document.querySelector('dialog:modal') !== null
    if (isOpen === told) return
    told = isOpen
    postTo(window.parent, 'dialog-open', isOpen)
  }
  new MutationObserver(look).observe(document, { subtree: true, childList: true, attributeFilter: ['open'] })
  // The host forgets it when it turns to another tool.
  hearWindow(isHost, 'dashboard-tool-activated', () => {
    told = false
    look()
  })
}
