import { contextBridge, ipcRenderer } from 'electron'
import { noteUse } from './isolated/note-use'

/** What every page of the client that is not isolated gets: the message channels and nothing else of the platform. */
contextBridge.exposeInMainWorld('desktop', {
  ask: (name: string, said?: unknown) => ipcRenderer.invoke(name, said),
  tell(name: string, said?: unknown) {
    ipcRenderer.send(name, said)
  },
  listen(name: string, hear: (news: unknown) => void) {
    // The platform's event would hand the page more than its news.
    const listener = (_event: unknown, news: unknown) => hear(news)
    ipcRenderer.on(name, listener)
    return () => void ipcRenderer.removeListener(name, listener)
  },
})

noteUse()

// Marks a tool in the main window before anything is painted, so that it leaves out its own heading (base.css).
if (window.parent !== window) {
  const mark = () => document.documentElement?.classList.add('framed')
  mark()
  new MutationObserver((_changes, observer) => {
    mark()
    observer.disconnect()
  }).observe(document, { childList: true })
}

type Leaving = Event & { destination: { url: string } }

// The main process can refuse where a window's page goes, but not where the frames in it go.
const { navigation } = window as unknown as { navigation: EventTarget }
navigation.addEventListener('navigate', (event) => {
  const { url } = (event as Leaving).destination
  if (window.parent === window || !/^https?:/i.test(url) || new URL(url).origin === location.origin) return
  event.preventDefault()
  window.open(url)
})
