/**
 * The counting program takes most of a classroom PC, so one job runs at a time for the whole client. Nobody waits in line:
 * a picture that is counted minutes later says nothing about the class.
 */
export function createInferenceLease() {
  let claim: { owner: unknown; givesWay: boolean; end: AbortController } | undefined
  return {
    /** Takes the lease; undefined while somebody else has it. */
    acquire(owner: unknown, { givesWay = false } = {}) {
      if (claim) return undefined
      const own = { owner, givesWay, end: new AbortController() }
      claim = own
      return {
        signal: own.end.signal,
        abandon: () => own.end.abort(),
        release() {
          if (claim === own) claim = undefined
        },
      }
    },
    /** Ends a job of this owner that was to give way. */
    cancel(owner: unknown): void {
      if (claim?.givesWay && claim.owner === owner) claim.end.abort()
    },
    /** Ends whatever runs. */
    stop: () => claim?.end.abort(),
  }
}

export type InferenceLease = ReturnType<typeof createInferenceLease>
