import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startQuickly } from './quick-start'

test('an offer lets every kind of picture begin fast, and stays an offer', () => {
  const lines = ['m=video 9 UDP/TLS/RTP/SAVPF 96 97 98', 'a=rtpmap:96 VP8/90000', 'a=rtpmap:97 rtx/90000', 'a=fmtp:97 apt=96']
  const offer = [...lines, 'a=rtpmap:98 VP9/90000', 'a=fmtp:98 profile-id=0', ''].join('\r\n')
  const quick = 'x-google-start-bitrate=2000'
  const changed = [
    lines[0],
    lines[1],
    `a=fmtp:96 ${quick}`,
    lines[2],
    lines[3],
    'a=rtpmap:98 VP9/90000',
    `a=fmtp:98 profile-id=0;${quick}`,
    '',
  ]
  assert.equal(startQuickly(offer), changed.join('\r\n'))
})
