import { type Fields, number, text } from './read'

const BROWSERS = ['chrome', 'msedge', 'firefox', 'opera', 'brave', '360chrome', 'qqbrowser', 'sogouexplorer']
const PRESENTERS = ['powerpnt', 'wpp', 'wps']
const PRESENTING = ['powerpoint', 'slideshow', 'presentation']
/** Whiteboard and visualiser programs: their windows are taught with at any size. */
const WHITEBOARDS = ['seewo', 'easinote', 'easicamera', 'video presenter', '希沃', '展台', '白板']

/** Whether the PC's foremost window is one that a teacher teaches with, which nothing may cover. */
export function isTeachingWindow(window: Fields, ownPid: number): boolean {
  const pid = number(window.pid)
  if (window.hasForegroundWindow !== true || !pid || pid === ownPid) return false
  const process = text(window.processName).toLowerCase()
  const names = [process, text(window.title), text(window.className)].join(' ').toLowerCase()
  const isNamed = (words: readonly string[]) => words.some((word) => names.includes(word))
  if (isNamed(WHITEBOARDS)) return true
  return coversScreen(window) && (BROWSERS.includes(process) || PRESENTERS.includes(process) || isNamed(PRESENTING))
}

/** Borders reach a few pixels in or out. What is missing compares as false. */
function coversScreen({ left, top, width, height, screenLeft, screenTop, screenWidth, screenHeight }: Fields): boolean {
  const meets = (start: unknown, wanted: unknown) => Math.abs(number(start) - number(wanted)) <= 4
  const fills = (length: unknown, wanted: unknown) => number(length) >= number(wanted) - 6
  return meets(left, screenLeft) && meets(top, screenTop) && fills(width, screenWidth) && fills(height, screenHeight)
}
