import { execPowerShellEncoded, SAY_UTF8 } from '../../desktop/main/power-shell'
import type { RunCommand } from '../../desktop/main/run-command'
import { refuse } from '../../desktop/shared/outcome'

const STEPS: Readonly<Record<string, string>> = { 'presentation.next': 'Next', 'presentation.previous': 'Previous' }

const script = (step: string) => `${SAY_UTF8}
$ErrorActionPreference = 'Stop'
try {
  try { $show = [Runtime.InteropServices.Marshal]::GetActiveObject('PowerPoint.Application') }
  catch { throw '未找到正在放映的PowerPoint课件' }
  if ($show.SlideShowWindows.Count -lt 1) { throw '请先在电脑上开始PowerPoint放映' }
  $show.SlideShowWindows.Item(1).View.${step}()
  [Console]::Out.Write('OK')
} catch {
  # PowerShell would write it as a record of its own, with places in this script.
  $errors = New-Object IO.StreamWriter ([Console]::OpenStandardError()), (New-Object Text.UTF8Encoding $false)
  $errors.Write($_.Exception.Message)
  $errors.Flush()
  exit 1
}`

/** Turns the slides that a teacher shows, one step on or back. */
export async function step(
  command: string,
  { platform, runCommand }: { platform: NodeJS.Platform; runCommand: RunCommand },
): Promise<{ message: string }> {
  const direction = STEPS[command] ?? refuse('无效课件指令')
  if (platform !== 'win32') refuse('当前平台请使用原生USB课件遥控模式')
  const { code, errors } = await execPowerShellEncoded(runCommand, script(direction), { timeoutMs: 5000 }).catch((error) => {
    console.warn('[quiz] the slides were not turned:', error)
    return { code: null, errors: Buffer.alloc(0) }
  })
  if (code !== 0) refuse(errors.toString().trim().slice(0, 200) || '未找到正在放映的PowerPoint课件')
  return { message: '课件已翻页' }
}
