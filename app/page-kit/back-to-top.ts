import { hearWindow, isHost } from './window-messages'

// A tool that is chosen again returns to its top, whatever page it is: the main window's page cannot reach into it.
hearWindow(isHost, 'dashboard-tool-activated', () => {
  for (const part of document.querySelectorAll('html, .scroll')) part.scrollTo(0, 0)
})
