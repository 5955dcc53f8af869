import { type Fields, firstPresent } from '../../../desktop/shared/read'

const MOST_ENTRIES = 12

/** Describes a connection for the log, where a viewer and the classroom do not find each other. */
export async function describeConnection(connection: RTCPeerConnection): Promise<object> {
  const { connectionState, iceConnectionState, iceGatheringState } = connection
  try {
    const reports: Fields[] = []
    for (const report of (await connection.getStats()).values()) reports.push(report)
    const candidates = (type: string) => reports.filter((report) => report.type === type)
    const types = (found: Fields[]) => [...new Set(found.map(({ candidateType }) => candidateType).filter(Boolean))]
    const [local, remote] = [candidates('local-candidate'), candidates('remote-candidate')]
    return {
      connectionState,
      iceConnectionState,
      iceGatheringState,
      localCandidateTypes: types(local),
      remoteCandidateTypes: types(remote),
      localCandidates: local.slice(0, MOST_ENTRIES).map((found) => ({ ...describeCandidate(found), networkType: found.networkType })),
      remoteCandidates: remote.slice(0, MOST_ENTRIES).map(describeCandidate),
      pairs: candidates('candidate-pair')
        .slice(0, MOST_ENTRIES)
        .map(({ id, state, nominated, selected, localCandidateId, remoteCandidateId, currentRoundTripTime }) => ({
          ...{ id, state, nominated, selected, localCandidateId, remoteCandidateId, currentRoundTripTime },
        })),
    }
  } catch (error) {
    return { error: (error as Error).message }
  }
}

const describeCandidate = (found: Fields) => ({
  id: found.id,
  candidateType: found.candidateType,
  protocol: found.protocol,
  address: firstPresent(found, 'address', 'ip'),
  port: found.port,
})
