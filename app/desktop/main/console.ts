import { format } from 'node:util'

type ConsoleEncoding = 'utf8' | 'cp936'
type Output = NodeJS.WritableStream & { isTTY?: boolean }

/** Only the exact texts count. */
export const isDebugMode = (environment: NodeJS.ProcessEnv) =>
  environment.DESKTOP_BROADCAST_DEBUG === 'true' || environment.NODE_ENV === 'development'

/**
 * Sends everything that is logged through the debug switch: errors are always written, the rest only in debug mode.
 * Returns the two outputs that put the time first.
 */
export function installConsole({
  platform,
  environment,
  stdout,
  stderr,
  console,
  now,
}: {
  platform: NodeJS.Platform
  environment: NodeJS.ProcessEnv
  stdout: Output
  stderr: Output
  /** Whose outputs are replaced. */
  console: Pick<Console, 'log' | 'info' | 'debug' | 'warn' | 'error'>
  now: () => number
}) {
  const encoding = consoleEncoding(platform, environment, stdout)
  const writeTo =
    (output: Output) =>
    (...values: unknown[]) =>
      void output.write(encodeConsoleText(`${format(...values)}\n`, encoding))
  // The terminal may be closed while the client runs on. Logging that would fail again, without end.
  for (const output of [stdout, stderr]) output.on('error', () => {})

  const silent = () => {}
  const debug = isDebugMode(environment)
  console.log = console.info = console.debug = debug ? writeTo(stdout) : silent
  console.warn = debug ? writeTo(stderr) : silent
  console.error = writeTo(stderr)
  const time = () => new Date(now()).toISOString()
  return {
    log: (...values: unknown[]) => console.log(time(), ...values),
    logError: (...values: unknown[]) => console.error(time(), ...values),
  }
}

/** A classic Windows console shows code page 936; everything else that reads our output takes UTF-8. */
function consoleEncoding(platform: NodeJS.Platform, environment: NodeJS.ProcessEnv, stdout: Output): ConsoleEncoding {
  const classic = platform === 'win32' && stdout.isTTY && !environment.WT_SESSION && environment.TERM_PROGRAM !== 'vscode'
  return classic ? 'cp936' : 'utf8'
}

/** A text that the code page cannot hold stays as it is. */
export function encodeConsoleText(text: string, encoding: ConsoleEncoding): string | Uint8Array {
  if (encoding === 'utf8') return text
  codePage936 ??= readCodePage936()
  const bytes: number[] = []
  for (const character of text) {
    const code = character < '\x80' ? character.charCodeAt(0) : codePage936.get(character)
    if (code === undefined) return text
    if (code > 0xff) bytes.push(code >> 8)
    bytes.push(code & 0xff)
  }
  return Uint8Array.from(bytes)
}

let codePage936: Map<string, number> | undefined

// The runtime can only decode it, so the way back is read off the decoder.
function readCodePage936(): Map<string, number> {
  const codes: number[] = []
  for (let lead = 0x81; lead <= 0xfe; lead++) {
    for (let trail = 0x40; trail <= 0xfe; trail++) if (trail !== 0x7f) codes.push((lead << 8) | trail)
  }
  const characters = new TextDecoder('gbk').decode(Uint8Array.from(codes.flatMap((code) => [code >> 8, code & 0xff])))
  return new Map([...Array.from(characters, (character, at) => [character, codes[at] ?? 0] as const), ['€', 0x80]])
}
