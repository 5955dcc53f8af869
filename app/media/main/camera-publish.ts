/*
 * Passes a page's WebRTC offer on to the media server and returns that server's answer, or a
 * failure with its reason. One request counts at a time: a new offer or a stop message aborts the
 * one before through the shared controller.
 */
import type { Connection } from '../../connection/main/connection'
import { failureText } from '../../connection/shared/envelope'
import type { Sender } from '../../desktop/main/channels'
import type { Core } from '../../desktop/main/core'
import { failure } from '../../desktop/shared/outcome'
import { fields, text } from '../../desktop/shared/read'

const TIMEOUT_MS = 15_000

/** Hands the camera's offer to the school's media server, which shows the picture to many at once. */
export function answerCameraPublish(
  { channels }: Pick<Core, 'channels'>,
  { from, connection }: { from: Sender; connection: Pick<Connection, 'http' | 'server' | 'classId'> },
): void {
  // There from the start, so that a stop before the first offer has something to abort.
  let asked = new AbortController()
  const stop = () => asked.abort()

  channels.hear('camera-publish-stop', from, stop)
  channels.answer('camera-publish', from, async (sdp) => {
    stop()
    // The request keeps its own signal, although `asked` is replaced by the next offer.
    const { signal } = (asked = new AbortController())
    const { origin, hostname } = new URL(connection.server.getDesktopServerBaseUrl())
    const url = `${origin}/rtc/v1/publish/`
    // Class 302 publishes as `class_302`. `hostname` leaves out the port that `origin` keeps.
    const body = { api: url, streamurl: `webrtc://${hostname}/live/class_${text(connection.classId())}`, sdp }
    try {
      const reply = await connection.http({ method: 'POST', url, body, timeoutMs: TIMEOUT_MS, signal })
      if (reply.status < 200 || reply.status > 299) return failure(`SRS HTTP status ${reply.status}`)
      const { code, msg, sdp: answer } = fields(reply.body)
      // A good HTTP status is not enough: the body has a code of its own.
      if (code === 0 && typeof answer === 'string') return { success: true, sdp: answer }
      return failure(`SRS error code ${code}: ${text(msg)}`)
    } catch (error) {
      return failure(failureText(error, 'no answer'))
    }
  })
}
