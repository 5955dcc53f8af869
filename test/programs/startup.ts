import { readFileSync } from 'node:fs'
import type { Answer, Programs } from './answers'

const USER = 'S-1-5-21-1004336348-1177238915-682003330-1001'

const notFound = (what: string) => ({ errors: `ERROR: The system was unable to find the specified ${what}.\r\n`, code: 1 })

/** What Windows starts by itself: its registry, and the tasks of its scheduler. */
export function startupPrograms(): Programs {
  const registry = new Map<string, string>()
  const tasks = new Map<string, string>()
  const option = (args: string[], name: string) => args[args.findIndex((arg) => arg.toLowerCase() === name) + 1] ?? ''

  const reg: Answer = ({ args }) => {
    const [what, key = ''] = args
    const name = option(args, '/v')
    const place = `${key}\\${name}`.toLowerCase()
    if (what === 'add') {
      registry.set(place, `\r\n${key}\r\n    ${name}    ${option(args, '/t')}    ${option(args, '/d')}\r\n\r\n`)
      return 'The operation completed successfully.\r\n'
    }
    const found = registry.get(place)
    if (found === undefined) return notFound('registry key or value')
    if (what === 'delete') registry.delete(place)
    return what === 'query' ? found : 'The operation completed successfully.\r\n'
  }

  const schtasks: Answer = ({ args }) => {
    const [what = ''] = args
    const name = option(args, '/tn')
    if (what === '/Create') {
      tasks.set(name, readFileSync(option(args, '/xml'), 'utf16le').replace(/^\uFEFF/, ''))
      return `SUCCESS: The scheduled task "${name}" has successfully been created.\r\n`
    }
    if (!args.includes('/TN')) return [...tasks.keys()].map((task) => `"\\${task}","N/A","Ready"\r\n`).join('')
    const found = tasks.get(name)
    if (found === undefined) return { errors: 'ERROR: The system cannot find the file specified.\r\n', code: 1 }
    if (what === '/Delete') tasks.delete(name)
    return what === '/Query' ? found : 'SUCCESS\r\n'
  }

  const scheduler: Answer = ({ script }) => {
    if (!script.includes('Schedule.Service')) return undefined
    const found = tasks.get(/GetTask\('(.*)'\)/.exec(script)?.[1] ?? '')
    return found === undefined ? 'missing' : Buffer.from(found, 'utf16le').toString('base64')
  }

  return {
    'reg.exe': reg,
    'schtasks.exe': schtasks,
    'powershell.exe': scheduler,
    'whoami.exe': () => `"classroom-pc\\teacher","${USER}"\r\n`,
  }
}
