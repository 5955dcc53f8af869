/*
 * Runs `createPeer` against a fake `RTCPeerConnection` that records in `told` which descriptions
 * and candidates it accepted. `Connection.latest` lets a test fire the connection's events by
 * hand. The tests cover the order of early candidates and the silence after `close`.
 */
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { createPeer } from './peer'

const way = (name: string) => ({ candidate: name, sdpMid: '0', sdpMLineIndex: 0, usernameFragment: null })

/** What a browser's connection was told, in order. */
const told: string[] = []
class Connection {
  static latest: Connection
  remoteDescription: unknown = null
  connectionState = 'new'
  onicecandidate: (event: object) => void = () => {}
  onconnectionstatechange = () => {}
  closed = false
  constructor() {
    Connection.latest = this
  }
  async setRemoteDescription(description: { sdp: string }) {
    // Never settles once closed, so `answer` can only return through the `end` promise that
    // `close` resolves.
    if (this.closed) await new Promise(() => {})
    told.push(description.sdp)
    this.remoteDescription = description
  }
  async addIceCandidate({ candidate }: RTCIceCandidateInit) {
    // A refused candidate is missing from `told`, and those after it must still be tried.
    if (candidate === 'blocked') throw new Error('no such way')
    told.push(String(candidate))
  }
  createAnswer = async () => ({ type: 'answer', sdp: 'our answer' })
  setLocalDescription = async () => {}
  close() {
    this.closed = true
  }
}

beforeEach(() => {
  told.length = 0
  Object.assign(globalThis, { RTCPeerConnection: Connection })
})

test('ways to the teacher that come before the offer are tried after it, in order', async () => {
  const peer = createPeer({ sendCandidate() {} })
  for (const name of ['first', 'blocked', 'second']) await peer.takeCandidate(way(name))
  const answer = await peer.answer({ type: 'offer', sdp: 'their offer' })
  // The remote description is set by now, so this one goes straight to the connection instead of
  // into `early`.
  await peer.takeCandidate(way('third'))
  await peer.takeCandidate(null)
  assert.deepEqual(answer, { type: 'answer', sdp: 'our answer' })
  assert.deepEqual(told, ['their offer', 'first', 'second', 'third'])
})

test('a closed connection tells nothing any more, and nobody waits for its answer', async () => {
  const said: unknown[] = []
  const peer = createPeer({ sendCandidate: ({ candidate }) => said.push(candidate), changed: (state) => said.push(state) })
  // `prepare` closes the peer before the offer is taken. `answer` runs that far without waiting,
  // so `Connection.latest` is already set on the next line.
  const answer = peer.answer({ sdp: 'their offer' }, {}, () => peer.close())
  const { latest } = Connection
  latest.onicecandidate({ candidate: way('late') })
  latest.onconnectionstatechange()
  assert.equal(await answer, undefined)
  assert.equal(await peer.answer({ sdp: 'another offer' }), undefined)
  assert.deepEqual(said, [])
})
