import { readFile } from 'node:fs/promises'
import { Agent, type AgentOptions } from 'node:https'
import { createSecureContext, rootCertificates, type SecureContext, type TLSSocket } from 'node:tls'
import { execPowerShellEncoded } from '../../desktop/main/power-shell'
import type { RunCommand } from '../../desktop/main/run-command'
import { extend } from '../../desktop/shared/assign'

/** The certificates of the operating system, as PEM texts. */
export type ReadSystemRoots = () => Promise<string[]>

type Created = (error: Error | null, socket?: TLSSocket) => void
// Node's documented way to open an agent's connections, missing in its types.
type Connect = (options: AgentOptions) => TLSSocket

/** What a chain fails with when its root is not among those we know. */
const UNKNOWN_ROOT = new Set([
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'UNABLE_TO_GET_ISSUER_CERT',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
])

const HANDSHAKE_TIMEOUT_MS = 30_000

/**
 * The agent of every secure connection, HTTPS and WebSocket alike. It trusts Node's own roots and those of the
 * operating system, where a school's IT puts its own. Reading the latter can take a second, so only a certificate
 * that the former don't know makes us read them, once; nothing was sent by then, and the connection is made anew.
 */
export function createTrustingAgent(readSystemRoots: ReadSystemRoots): Agent {
  const agent = new Agent({ rejectUnauthorized: true })
  const connect = (agent as unknown as { createConnection: Connect }).createConnection.bind(agent)
  let known: SecureContext | undefined
  let reading: Promise<SecureContext> | undefined
  const withSystemRoots = () => {
    reading ??= readSystemRoots().then((roots) => createSecureContext({ ca: [...rootCertificates, ...roots] }))
    return reading
  }

  function open(options: AgentOptions, created: Created) {
    const context = known
    const socket = connect(context ? { ...options, secureContext: context } : options)
    // A request that was given up hears nothing of this connection any more: only this ends one that hangs.
    const stalled = () => socket.destroy(extend(new Error('the secure connection hangs'), { code: 'ETIMEDOUT' }))
    const settled = () => socket.setTimeout(0, stalled).off('secureConnect', succeeded).off('error', failed)
    const succeeded = () => {
      settled()
      created(null, socket)
    }
    const failed = (error: NodeJS.ErrnoException) => {
      settled()
      if (context || !UNKNOWN_ROOT.has(error.code ?? '')) return created(error)
      withSystemRoots().then(
        (learnt) => {
          known = learnt
          open(options, created)
        },
        (reason) => {
          reading = undefined
          console.error('[tls] the system roots cannot be read:', reason)
          created(error)
        },
      )
    }
    socket
      .setTimeout(options.timeout || HANDSHAKE_TIMEOUT_MS, stalled)
      .once('secureConnect', succeeded)
      .once('error', failed)
  }

  return extend(agent, { createConnection: (options: AgentOptions, created: Created) => void open(options, created) })
}

const LINUX_BUNDLES = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
  '/etc/ssl/cert.pem',
]

// Windows keeps distrusted certificates in a store of their own; those must not come in by this way.
const WINDOWS_EXPORT = `
$refused = @(Get-ChildItem Cert:\\LocalMachine\\Disallowed, Cert:\\CurrentUser\\Disallowed | ForEach-Object { $_.Thumbprint })
Get-ChildItem Cert:\\LocalMachine\\Root, Cert:\\CurrentUser\\Root |
  Where-Object { $refused -notcontains $_.Thumbprint } |
  ForEach-Object { [Convert]::ToBase64String($_.RawData) }`

export function systemRoots({ platform, runCommand }: { platform: NodeJS.Platform; runCommand: RunCommand }): ReadSystemRoots {
  return async () => {
    if (platform !== 'win32') {
      for (const path of LINUX_BUNDLES) {
        const bundle = await readFile(path, 'utf8').catch(() => '')
        if (bundle) return [bundle]
      }
      return []
    }
    const { code, output } = await execPowerShellEncoded(runCommand, WINDOWS_EXPORT, { timeoutMs: 15_000 })
    const roots = output.toString('latin1').split(/\s+/).filter(Boolean)
    if (code !== 0 || !roots.length) throw new Error(`the export ended with ${code}`)
    return roots.map((root) => `-----BEGIN CERTIFICATE-----\n${root}\n-----END CERTIFICATE-----\n`)
  }
}
