import assert from 'node:assert/strict'
import { PassThrough } from 'node:stream'
import { test } from 'node:test'
import { encodeConsoleText, installConsole } from './console'
import { convertToUTF8 } from './program-output'

const GBK = Buffer.from('d6d0b9fa41', 'hex') // 中国A

function start(environment: NodeJS.ProcessEnv, terminal = false) {
  const stdout = Object.assign(new PassThrough(), { isTTY: terminal })
  const stderr = new PassThrough()
  const outputs = {} as Pick<Console, 'log' | 'info' | 'debug' | 'warn' | 'error'>
  const timed = installConsole({ platform: 'win32', environment, stdout, stderr, console: outputs, now: () => 0 })
  const said = (stream: PassThrough) => (stream.read() as Buffer | null)?.toString('latin1') ?? ''
  return { ...outputs, ...timed, said: () => [said(stdout), said(stderr)], stdout }
}

test('errors are always written, the rest only in debug mode', () => {
  const quiet = start({ DESKTOP_BROADCAST_DEBUG: 'TRUE' })
  quiet.log('a')
  quiet.info('a')
  quiet.warn('b')
  quiet.logError('c %s', 'd', { e: 1 })
  assert.deepEqual(quiet.said(), ['', '1970-01-01T00:00:00.000Z c %s d { e: 1 }\n'])

  const debug = start({ DESKTOP_BROADCAST_DEBUG: 'true' })
  debug.log('a')
  debug.warn('b')
  assert.deepEqual(debug.said(), ['1970-01-01T00:00:00.000Z a\n', 'b\n'])
  // A terminal that was closed must not bring the client down.
  debug.stdout.emit('error', new Error('EPIPE'))
})

test('only a classic Windows console gets code page 936', () => {
  const cases: [NodeJS.ProcessEnv, boolean, Buffer][] = [
    [{}, true, GBK],
    [{}, false, Buffer.from('中国A')],
    [{ WT_SESSION: '1' }, true, Buffer.from('中国A')],
    [{ TERM_PROGRAM: 'vscode' }, true, Buffer.from('中国A')],
  ]
  for (const [environment, terminal, bytes] of cases) {
    const run = start(environment, terminal)
    run.error('中国A')
    assert.equal(run.said()[1], `${bytes.toString('latin1')}\n`)
  }
  assert.deepEqual(encodeConsoleText('€', 'cp936'), Uint8Array.of(0x80))
  assert.equal(encodeConsoleText('好😀', 'cp936'), '好😀')
})

test('the words of other programs are read whichever encoding they use', () => {
  assert.equal(convertToUTF8(GBK, 'win32'), '中国A')
  assert.equal(convertToUTF8(Buffer.from('中国A'), 'win32'), '中国A')
  assert.equal(convertToUTF8(Buffer.from([0xff, 0x41]), 'win32'), '\uFFFDA')
  assert.equal(convertToUTF8(Buffer.alloc(0), 'win32'), '')
  assert.equal(convertToUTF8(null, 'win32'), '')
})
