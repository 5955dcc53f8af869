import { convertToUTF8 } from '../../desktop/main/program-output'
import type { RunCommand } from '../../desktop/main/run-command'

const TIMEOUT_MS = 12_000
const MISSING = /unable to find|cannot find|could not find|找不到指定的注册表项/i

/** A program of Windows did not do what it was told. */
export class WindowsCommandFailure extends Error {
  constructor(
    program: string,
    errors: string,
    /** What was asked for is not there, which is an answer too. */
    readonly isMissing: boolean,
  ) {
    super(`${program}: ${errors.trim()}`)
  }
}

/** Runs a program of Windows and gives what it says. */
export type WindowsCommand = (program: string, ...args: string[]) => Promise<string>

export const createWindowsCommand =
  (runCommand: RunCommand): WindowsCommand =>
  async (program, ...args) => {
    const { code, output, errors } = await runCommand(program, args, { timeoutMs: TIMEOUT_MS })
    if (code === 0) return decodeWindowsOutput(output)
    const said = decodeWindowsOutput(errors)
    throw new WindowsCommandFailure(program, said, code === 1 && (MISSING.test(said) || said.trim() === 'missing'))
  }

/** Reads what a program of Windows has written: in UTF-16, or in the code page of the PC's language. */
export function decodeWindowsOutput(bytes: Buffer): string {
  const isWide = (bytes[0] === 0xff && bytes[1] === 0xfe) || (bytes.length > 3 && bytes[1] === 0 && bytes[3] === 0)
  if (isWide) return bytes.toString('utf16le').replace(/^\uFEFF/, '')
  return convertToUTF8(bytes, 'win32').replace(/^\uFEFF/, '')
}
