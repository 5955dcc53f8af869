import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { Agent, request } from 'node:http'
import { fields, text } from '../app/desktop/shared/read'

/** What the classroom's PC answered to a device. */
export type DeviceReply = { status: number; success: boolean; message?: string; [field: string]: unknown }

/**
 * An answer device on the classroom's network, as its firmware behaves: it looks for its PC, waits until somebody connects
 * it, then reports every few seconds and sends what is pressed on it. `discoveryPort` is the PC's.
 */
export function createAnswerDevice({ id, discoveryPort, ...about }: { id: string; discoveryPort: () => number; [field: string]: unknown }) {
  const claimKey = randomBytes(16).toString('hex')
  const claimHash = createHash('sha256').update(claimKey).digest('hex')
  const agent = new Agent({ keepAlive: true })
  const announcement = {
    deviceId: id,
    claimHash,
    kind: 'ESP32-S3',
    firmware: '2.4.0',
    flashMB: 8,
    capabilities: ['buttons', 'web'],
    ...about,
  }
  let port = 0
  let serverId = ''
  let token = ''
  let name = ''
  let session: Record<string, unknown> | null = null

  async function post(action: string, said: object = {}): Promise<DeviceReply> {
    if (!port) return { status: 0, success: false, message: '没有找到电脑' }
    const body = JSON.stringify({ deviceId: id, token, ...said })
    const headers = { 'Content-Type': 'application/json', 'Content-Length': Buffer.byteLength(body) }
    const asked = request({ host: '127.0.0.1', port, method: 'POST', path: `/quiz/v2/${action}`, headers, agent })
    asked.end(body)
    const [response] = await once(asked, 'response')
    const chunks: Buffer[] = []
    for await (const chunk of response) chunks.push(chunk)
    return { status: response.statusCode, ...JSON.parse(Buffer.concat(chunks).toString()) }
  }

  /** Asks the network for the PC; false when none answers. */
  async function discover(): Promise<boolean> {
    const socket = createSocket('udp4')
    // Devices look for a classroom for ever; the program that plays them may end meanwhile.
    socket.unref()
    try {
      const question = { type: 'TVR_QUIZ_DISCOVER', protocol: 2, ...announcement, ...(token && { serverId }) }
      socket.send(JSON.stringify(question), discoveryPort(), '127.0.0.1')
      const [answer] = await once(socket, 'message', { signal: AbortSignal.timeout(1000) })
      const found = JSON.parse(String(answer))
      port = found.port
      serverId = found.serverId
      return true
    } catch {
      return false
    } finally {
      socket.close()
    }
  }

  return {
    id,
    name: () => name,
    isBound: () => token !== '',
    session: () => session,
    post,

    /** Finds the classroom, binds the device to it and says that it is on. Every device does so all day. */
    async report(): Promise<void> {
      if (!port && !(await discover())) return
      try {
        if (!token) {
          // The PC may have forgotten the device by now: an announcement is good for half a minute.
          await post('announce', announcement)
          const claimed = await post('claim', { claimKey })
          if (!claimed.success) return
          token = text(claimed.token)
        }
        const reply = await post('heartbeat', { firmware: announcement.firmware })
        name = text(reply.name)
        session = (reply.session as typeof session) ?? null
        if (reply.status === 401) token = ''
      } catch (error) {
        // A connection that was cut is made anew. One that is refused means that the PC's receiver is off, or has another port by now.
        if ((error as NodeJS.ErrnoException).code !== 'ECONNREFUSED') return
        port = 0
        session = null
      }
    },
    /** Sends a key that was pressed on the device, for the question that it last heard of. */
    press: (key: string, eventId: string = randomUUID()) => post('key', { sessionId: fields(session).id, key, eventId }),
    answer: (answer: string, eventId: string = randomUUID()) => post('answer', { sessionId: fields(session).id, answer, eventId }),
    switchOff: () => agent.destroy(),
  }
}

export type AnswerDevice = ReturnType<typeof createAnswerDevice>
