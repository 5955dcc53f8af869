import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { failure, type Outcome } from '../../desktop/shared/outcome'

type Candidate = readonly [root: string, ...path: string[]]
type Application = { label: string } & ({ candidates: readonly Candidate[] } | { protocol: string })

const PROGRAMS = 'ProgramFiles'
const PROGRAMS_X86 = 'ProgramFiles(x86)'

/** All that a teacher can start from afar. No path or command ever comes from the school. */
const REMOTE_LAUNCH_APPLICATIONS = new Map<string, Application>([
  [
    'browser',
    {
      label: '浏览器',
      candidates: [
        [PROGRAMS, 'Microsoft', 'Edge', 'Application', 'msedge.exe'],
        [PROGRAMS_X86, 'Microsoft', 'Edge', 'Application', 'msedge.exe'],
        [PROGRAMS, 'Google', 'Chrome', 'Application', 'chrome.exe'],
        [PROGRAMS_X86, 'Google', 'Chrome', 'Application', 'chrome.exe'],
      ],
    },
  ],
  [
    'wechat',
    {
      label: '微信',
      candidates: [
        [PROGRAMS_X86, 'Tencent', 'WeChat', 'WeChat.exe'],
        [PROGRAMS, 'Tencent', 'WeChat', 'WeChat.exe'],
        ['LOCALAPPDATA', 'Tencent', 'WeChat', 'WeChat.exe'],
      ],
    },
  ],
  [
    'wecom',
    {
      label: '企业微信',
      candidates: [
        [PROGRAMS_X86, 'Tencent', 'WeCom', 'WXWork.exe'],
        [PROGRAMS, 'Tencent', 'WeCom', 'WXWork.exe'],
        ['LOCALAPPDATA', 'Tencent', 'WXWork', 'WXWork.exe'],
      ],
    },
  ],
  [
    'dingtalk',
    {
      label: '钉钉',
      candidates: [
        [PROGRAMS_X86, 'DingDing', 'main', 'current', 'DingTalk.exe'],
        [PROGRAMS, 'DingDing', 'main', 'current', 'DingTalk.exe'],
        ['LOCALAPPDATA', 'DingTalk', 'main', 'current', 'DingTalk.exe'],
        ['LOCALAPPDATA', 'Programs', 'DingTalk', 'DingTalk.exe'],
      ],
    },
  ],
  [
    'tencent_meeting',
    {
      label: '腾讯会议',
      candidates: [
        [PROGRAMS_X86, 'Tencent', 'Tencent Meeting', 'wemeetapp.exe'],
        [PROGRAMS, 'Tencent', 'Tencent Meeting', 'wemeetapp.exe'],
        ['APPDATA', 'Tencent', 'TencentMeeting', 'wemeetapp.exe'],
      ],
    },
  ],
  [
    'qq',
    {
      label: 'QQ',
      candidates: [
        [PROGRAMS_X86, 'Tencent', 'QQNT', 'QQ.exe'],
        [PROGRAMS, 'Tencent', 'QQNT', 'QQ.exe'],
        [PROGRAMS_X86, 'Tencent', 'QQ', 'Bin', 'QQ.exe'],
        ['LOCALAPPDATA', 'Programs', 'Tencent', 'QQ', 'QQ.exe'],
      ],
    },
  ],
  ['camera', { label: '相机', protocol: 'microsoft.windows.camera:' }],
])

/** The program behind an id of the table, with its own arguments; `executable` is empty when this PC has none. */
export function resolveApprovedRemoteApplication(appId: string, environment: NodeJS.ProcessEnv, exists = existsSync) {
  const application = REMOTE_LAUNCH_APPLICATIONS.get(appId)
  if (!application) return undefined
  const { label } = application
  if ('protocol' in application) return { id: appId, label, executable: 'explorer.exe', args: [application.protocol] }
  const files = application.candidates.flatMap(([root, ...path]) => {
    const folder = environment[root]
    return folder ? [join(folder, ...path)] : []
  })
  return { id: appId, label, executable: files.find((file) => exists(file)) ?? '', args: [] }
}

/** Long enough for a slow disk. */
const START_LIMIT_MS = 5000

/** Starts a program that lives on without the client. Resolves once it runs. */
function start(executable: string, args: readonly string[], tooLate: string): Promise<void> {
  return new Promise((resolve, reject) => {
    // `windowsHide` would hide the program's own window too; a detached one has no console to hide.
    const child = spawn(executable, args, { detached: true, stdio: 'ignore' })
    const timer = setTimeout(() => reject(new Error(tooLate)), START_LIMIT_MS)
    child.once('spawn', () => {
      clearTimeout(timer)
      child.unref()
      resolve()
    })
    child.once('error', (error) => {
      clearTimeout(timer)
      reject(error)
    })
  })
}

export async function launchApprovedRemoteApplication(
  appId: string,
  environment: NodeJS.ProcessEnv,
): Promise<Outcome<{ appId: string; appLabel: string }>> {
  const application = resolveApprovedRemoteApplication(appId, environment)
  if (!application) return failure('不允许启动该应用')
  const { label, executable, args } = application
  if (!executable) return failure(`本机未安装或未识别到${label}`)
  try {
    await start(executable, args, `${label}启动超时`)
    return { success: true, message: `${label}已启动`, appId, appLabel: label }
  } catch (error) {
    return failure((error as Error).message || `${label}启动失败`)
  }
}
