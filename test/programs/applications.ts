import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Programs } from './answers'

/** The programs of a classroom that teachers may open from afar, by where Windows keeps them. */
const APPLICATIONS = [
  'Program Files/Microsoft/Edge/Application/msedge.exe',
  'Program Files (x86)/Tencent/WeChat/WeChat.exe',
  'Program Files (x86)/Tencent/WeCom/WXWork.exe',
  'Program Files (x86)/DingDing/main/current/DingTalk.exe',
  'Program Files (x86)/Tencent/Tencent Meeting/wemeetapp.exe',
  'Program Files/Tencent/QQNT/QQ.exe',
]

/** Puts these programs on the PC whose disk is `folder`. They are empty, since the client only looks whether they are there. */
export function installApplications(folder: string): void {
  for (const path of APPLICATIONS) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), '')
  }
}

/** Each of them opens, and does nothing more. */
export const applicationPrograms = (): Programs =>
  Object.fromEntries(APPLICATIONS.map((path) => [path.slice(path.lastIndexOf('/') + 1), () => '']))
