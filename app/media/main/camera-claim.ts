import type { WebContents } from 'electron'
import type { Speaker } from '../../desktop/main/channels'
import type { Core } from '../../desktop/main/core'
import { framesOf } from '../../desktop/main/pushes'
import { failure, type Outcome } from '../../desktop/shared/outcome'

/** The camera of a classroom session, which goes on by itself while nobody claims it. */
export interface SessionCamera {
  /** Answers whether the camera was on. */
  pause(): Promise<boolean>
  resume(): Promise<unknown>
}

/** The contents of a window that may claim the camera, and that may go without giving it back. */
type Claimant = Pick<WebContents, 'on' | 'once' | 'removeListener' | 'isDestroyed'>

/**
 * Smart attendance needs the camera for itself: a classroom session lends it and goes on afterwards. Pages that only look, for
 * watching, scanning and exams, open the camera at the same time, without a claim.
 */
export function createCameraClaim({
  isQuiting,
  showsClaimant,
}: {
  isQuiting: () => boolean
  /** Whether one of its frames still shows a page that may claim the camera. */
  showsClaimant: (claimant: Claimant) => boolean
}) {
  let session: SessionCamera | undefined
  let owner: { claimant: Claimant; forget: () => void } | undefined
  let claiming = false
  let blocked = false
  /** The session whose camera was on when it was claimed. */
  let lender: SessionCamera | undefined

  async function claim(claimant: Claimant): Promise<Outcome> {
    if (blocked) return failure('老师已关闭摄像头，请在早午读/自习页面主动开启')
    if (owner?.claimant === claimant) return { success: true }
    if (owner || claiming) return failure('摄像头正在被另一考勤会话使用')
    claiming = true
    lender = await pauseSession()
    claiming = false
    if (blocked) return failure('摄像头已关闭')
    if (claimant.isDestroyed()) {
      goOn()
      return failure('摄像头已关闭')
    }
    const end = () => release(claimant)
    // A tool's page goes while its window stays.
    const look = () => showsClaimant(claimant) || end()
    claimant.on('did-frame-navigate', look)
    claimant.once('destroyed', end)
    claimant.once('render-process-gone', end)
    owner = {
      claimant,
      forget() {
        claimant.removeListener('did-frame-navigate', look)
        claimant.removeListener('destroyed', end)
        claimant.removeListener('render-process-gone', end)
      },
    }
    return { success: true }
  }

  async function pauseSession(): Promise<SessionCamera | undefined> {
    const asked = session
    try {
      return (await asked?.pause()) ? asked : undefined
    } catch (error) {
      console.warn('[camera] the session did not pause:', error)
      return undefined
    }
  }

  function release(claimant: Claimant): void {
    if (owner?.claimant !== claimant) return
    owner.forget()
    owner = undefined
    goOn()
  }

  function goOn(): void {
    const waiting = lender
    lender = undefined
    if (!waiting || waiting !== session || blocked || isQuiting()) return
    waiting.resume().catch((error) => console.warn('[camera] the session did not go on:', error))
  }

  return {
    claim,
    release,
    /** The teacher turns the session's camera off: nobody may claim it until it is turned on again. */
    block(): void {
      blocked = true
      lender = undefined
    },
    /** The teacher turns the session's camera on, unless it is claimed. */
    unblock(): Outcome {
      if (owner || claiming) return failure('智能考勤正在使用摄像头，请稍后开启')
      blocked = false
      return { success: true }
    },
    /**
     * Call when a classroom session has begun, or has ended without another one. What the teacher set for the session before no
     * longer counts.
     */
    setSession(begun: SessionCamera | undefined): void {
      session = begun
      blocked = false
      lender = undefined
    },
  }
}

export type CameraClaim = ReturnType<typeof createCameraClaim>

/** The pages that need the camera for themselves claim it and give it back. */
export function createPagesCameraClaim({ isQuiting, channels, senders }: Pick<Core, 'isQuiting' | 'channels' | 'senders'>): CameraClaim {
  const claimants = senders.page('smart-attendance')
  const claims = createCameraClaim({
    isQuiting,
    showsClaimant: (contents) => framesOf(contents as WebContents).some(({ url }) => claimants({ url } as Speaker)),
  })
  channels.answer('v2-camera-claim', claimants, (_nothing, { contents }) => claims.claim(contents))
  channels.hear('v2-camera-release', claimants, (_nothing, { contents }) => claims.release(contents))
  return claims
}
