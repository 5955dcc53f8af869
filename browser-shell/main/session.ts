import type * as Electron from 'electron'
import { allDisplays, primary } from './displays'
import { ipcMain } from './ipc-main'
import { type Offered, refuseUnknown } from './offered'
import { afterReady } from './ready'

// What pages ask of the browser, as far as the client has a say in it.

type DisplayMediaHandler = Parameters<Electron.Session['setDisplayMediaRequestHandler']>[0]
let displayMedia: DisplayMediaHandler = null

const offered = {
  /** Only the main display's picture can be had here. */
  setDisplayMediaRequestHandler(handler: DisplayMediaHandler) {
    displayMedia = handler
  },
  /** The browser itself asks the person in front of it. */
  setPermissionRequestHandler(_handler: unknown) {},
  setPermissionCheckHandler(_handler: unknown) {},
  /** Does nothing: the browser outlives the program, and saves its storage by itself. */
  flushStorageData() {},
  /** The browser saves what pages offer without asking the program. */
  on(event: 'will-download', _hear: (event: Electron.Event) => void) {
    if (event !== 'will-download') throw new Error(`browser-shell has no event ${event} of Session`)
    return session.defaultSession
  },
}
export const session = refuseUnknown(
  'session',
  { defaultSession: refuseUnknown('Session', offered satisfies Offered<typeof offered, Electron.Session>) },
  () => afterReady('Session can only be received when app is ready'),
)

const sourceOf = (display: number) => `screen:${display}:0`
const sources = {
  async getSources({ types }: Electron.SourcesOptions): Promise<Electron.DesktopCapturerSource[]> {
    const thumbnail = refuseUnknown('NativeImage', { isEmpty: () => true, toDataURL: () => '' }) as unknown as Electron.NativeImage
    if (!types.includes('screen')) return []
    // The order is that of the cables, in which the main display may come last.
    return allDisplays()
      .reverse()
      .map(({ id }) => ({ id: sourceOf(id), name: `教室屏幕 ${id}`, display_id: String(id), appIcon: thumbnail, thumbnail }))
  },
}
export const desktopCapturer = refuseUnknown('desktopCapturer', sources satisfies Offered<typeof sources, Electron.DesktopCapturer>)

ipcMain.handle(
  'browser-shell-display-media',
  ({ senderFrame }, asked) =>
    new Promise<boolean>((resolve) => {
      if (!displayMedia) return resolve(false)
      const { video, audio } = asked as { video: boolean; audio: boolean }
      const request = { frame: senderFrame, securityOrigin: 'file:///', videoRequested: video, audioRequested: audio, userGesture: true }
      displayMedia(request, (streams) => {
        resolve(!!streams?.video && 'id' in streams.video && streams.video.id === sourceOf(primary().id))
        // As in Electron, a program refuses by giving no streams at all; streams without a picture are an error.
        if (streams && !streams.video) throw new TypeError('Video was requested, but no video stream was provided')
      })
    }),
)
