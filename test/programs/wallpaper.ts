import { resolve } from 'node:path'
import type { Programs } from './answers'

/** The message by which this Windows tells that its taskbar is there again, as after a restart of its desktop. */
export const TASKBAR_CREATED = 0xc0a1

/** Windows' desktop, which takes a window behind its icons, and has the picture that it was last given. */
export function wallpaperPrograms(): Programs {
  let file = resolve('test/programs/desktop.jpg')
  return {
    'powershell.exe'({ script, environment }) {
      const [, call, ...values] = /\]::(Attach|RefreshHost|ReadBackground)\((.*)\)$/m.exec(script) ?? []
      switch (call) {
        case 'Attach': {
          const [x, y, width, height] = (values[0] ?? '').split(', ').slice(1).map(Number)
          const host = { kind: 'raised-workerw', parent: '0x20012', icons: '0x20014', worker: '0x20012' }
          return JSON.stringify({ ok: true, ...host, error: '', taskbarMessage: TASKBAR_CREATED, bounds: { x, y, width, height } })
        }
        case 'RefreshHost':
          return 'True\r\n'
        case 'ReadBackground':
          return JSON.stringify({ file, monitorId: '\\\\?\\DISPLAY#1', position: 4, color: '#245445' })
      }
      if (!script.includes('SetWallpaper(')) return undefined
      file = environment.WALLPAPER_FILE ?? ''
      return '{"ok":true}\r\n'
    },
  }
}
