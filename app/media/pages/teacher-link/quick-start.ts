/**
 * How fast a picture is sent at first, in kilobits per second. The browser notices within a second when that is too much for the
 * network.
 */
const START_BITRATE = 2000

/** Changes an offer so that the first picture comes sooner. By itself the browser begins slowly, as if each viewer were far away. */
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
