/** In kilobits per second. What the network cannot take is noticed within a second. */
const START_BITRATE = 2000

/**
 * The browser begins as if each viewer were far away, and lets the first picture wait for it. In an offer it reads that it
 * may begin faster.
 */
export function startQuickly(sdp: string): string {
  const codecs = [...sdp.matchAll(/^a=rtpmap:(\d+) (?:VP8|VP9|H264|AV1)\/90000\r?$/gm)].map(([, type]) => type)
  return codecs.reduce<string>((changed, type) => {
    const parameters = new RegExp(`^(a=fmtp:${type} .*?)(\\r?)$`, 'm')
    const wanted = `x-google-start-bitrate=${START_BITRATE}`
    return parameters.test(changed)
      ? changed.replace(parameters, `$1;${wanted}$2`)
      : changed.replace(new RegExp(`^(a=rtpmap:${type} .*?)(\\r?\\n)`, 'm'), `$1$2a=fmtp:${type} ${wanted}$2`)
  }, sdp)
}
