import type { Programs } from './answers'

/** Windows' taskbar, which obeys. */
export const taskbarPrograms = (): Programs => ({
  'powershell.exe': ({ script }) => (script.includes('Shell_TrayWnd') ? '' : undefined),
})
