import { basename } from 'node:path'
import type { BrowserWindow } from 'electron'
import { localPath } from './senders'

// Pages that choose the size of their text or of their window by themselves.
const UNSCALED = new Set([
  ...['popup.html', 'fullscreen.html', 'banner.html', 'course-display-unified.html'],
  // Windows of a fixed size: with larger type, their buttons would lie outside.
  ...['app-lock.html', 'exit-code.html', 'exit-progress.html', 'remote-shutdown.html'],
  ...['voice-call.html', 'scheduled-attendance.html', 'hygiene-confirmation.html'],
  ...['edge-shortcuts.html', 'wireless-quiz-presentation.html', 'classroom-timer.html'],
  // Drawn as large as the screen allows: larger buttons would leave no room for what the class is to see.
  ...['classroom-mode.html', 'question-display.html', 'teacher-paper.html', 'daily-safety-display.html', 'exam-countdown-fullscreen.html'],
  'quiz-tabs.html',
])

/** How much a page is scaled, controls and layout included, so that larger labels do not collide. Undefined: not ours to scale. */
function interfaceZoom(url: string, uiFontSize: number): number | undefined {
  const page = basename(localPath(url)).toLowerCase()
  if (!page) return undefined
  return UNSCALED.has(page) || page.includes('floating') ? 1 : uiFontSize / 14
}

export function applyClientInterfaceFont(window: BrowserWindow, { uiFontSize }: { uiFontSize: number }): void {
  if (window.isDestroyed()) return
  const zoom = interfaceZoom(window.webContents.getURL(), uiFontSize)
  if (zoom !== undefined) window.webContents.setZoomFactor(zoom)
}
