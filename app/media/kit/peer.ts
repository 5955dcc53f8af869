import { fields, text } from '../../desktop/shared/read'

export interface PeerOptions {
  /** Takes each way on which this side can be reached, for the other side. */
  sendCandidate(candidate: RTCIceCandidateInit): void
  /** Called with each new state of the connection, until `close`. */
  changed?(state: RTCPeerConnectionState, connection: RTCPeerConnection): void
}

export interface Description {
  type: RTCSdpType
  sdp: string
}

export type Peer = ReturnType<typeof createPeer>

const MOST_EARLY = 100

/**
 * A direct connection to a teacher, for pictures, sound and files. The teacher makes the offer, the classroom answers.
 * What comes too late, because it was closed meanwhile, is dropped: whoever waits for a description gets nothing then.
 */
export function createPeer({ sendCandidate, changed }: PeerOptions) {
  let connection: RTCPeerConnection | undefined
  /** Candidates that came before the other side's description, without which they cannot be used. */
  let early: RTCIceCandidateInit[] = []
  let closed = false
  let giveUp = () => {}
  // A connection that was closed never finishes what it was doing.
  const end = new Promise<undefined>((resolve) => {
    giveUp = () => resolve(undefined)
  })

  function open(configuration: RTCConfiguration | undefined, prepare: (connection: RTCPeerConnection) => void) {
    const opened = new RTCPeerConnection(configuration)
    connection = opened
    opened.onicecandidate = ({ candidate }) => {
      if (!closed && candidate?.candidate) sendCandidate(plainCandidate(candidate))
    }
    opened.onconnectionstatechange = () => closed || changed?.(opened.connectionState, opened)
    prepare(opened)
    return opened
  }

  async function takeDescription(opened: RTCPeerConnection, said: unknown, type: 'offer' | 'answer') {
    const { sdp } = fields(said)
    await opened.setRemoteDescription({ type, sdp: typeof sdp === 'string' ? sdp : '' })
    for (const candidate of early.splice(0)) await use(opened, candidate)
  }

  /** A candidate that fails is only logged: another one may still lead there. */
  const use = (opened: RTCPeerConnection, candidate: RTCIceCandidateInit) =>
    opened.addIceCandidate(candidate).catch((error) => console.warn('[peer] a way that cannot be used:', error))

  async function describe(opened: RTCPeerConnection, type: 'offer' | 'answer'): Promise<Description> {
    const { sdp = '' } = type === 'offer' ? await opened.createOffer() : await opened.createAnswer()
    await opened.setLocalDescription({ type, sdp })
    return { type, sdp }
  }

  return {
    /** Nothing until there was an offer. */
    connection: () => connection,

    /** Answers the teacher's offer, once. `prepare` adds tracks and listens, before anything can come. */
    async answer(
      offer: unknown,
      configuration?: RTCConfiguration,
      prepare: (connection: RTCPeerConnection) => void = () => {},
    ): Promise<Description | undefined> {
      if (closed) return undefined
      const opened = open(configuration, prepare)
      return Promise.race([end, takeDescription(opened, offer, 'offer').then(() => describe(opened, 'answer'))])
    },

    /** The teacher's side: makes the offer. */
    async offer(
      configuration: RTCConfiguration | undefined,
      prepare: (connection: RTCPeerConnection) => void,
    ): Promise<Description | undefined> {
      return closed ? undefined : Promise.race([end, describe(open(configuration, prepare), 'offer')])
    },
    /** The teacher's side: takes the classroom's answer. */
    async takeAnswer(answer: unknown): Promise<void> {
      if (!closed && connection) await Promise.race([end, takeDescription(connection, answer, 'answer')])
    },

    /** A way to the other side, which may come before its description. */
    async takeCandidate(said: unknown): Promise<void> {
      const candidate = plainCandidate(fields(said))
      if (closed || !candidate.candidate) return
      if (connection?.remoteDescription) await use(connection, candidate)
      else if (early.length < MOST_EARLY) early.push(candidate)
    },

    close(): void {
      if (closed) return
      closed = true
      early = []
      connection?.close()
      giveUp()
    },
  }
}

const plainCandidate = ({ candidate, sdpMid, sdpMLineIndex, usernameFragment }: Partial<Record<keyof RTCIceCandidateInit, unknown>>) => ({
  candidate: text(candidate),
  sdpMid: typeof sdpMid === 'string' ? sdpMid : null,
  sdpMLineIndex: typeof sdpMLineIndex === 'number' ? sdpMLineIndex : null,
  usernameFragment: typeof usernameFragment === 'string' ? usernameFragment : null,
})
