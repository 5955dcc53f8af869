import { type Call, type Reply, refuse } from './http'

export interface Failure {
  status?: number
  /** Replaces the usual envelope. */
  body?: unknown
  headers?: Record<string, string>
  /** How many requests fail; without it all do until `recover()`. */
  times?: number
  /** Only requests whose body contains this text fail, such as a pupil's name. */
  about?: string
}

/** Faults that a school's server shows on its bad days. Routes are named by the beginning of their path, with or without `/api/v2/`. */
export function createFaults() {
  let failures: { route: string; failure: Failure; left: number }[] = []
  let delays: { route: string; ms: number }[] = []
  let silence: { over: Promise<void>; end: () => void } | null = null

  const concerns = (route: string, path: string) => path.startsWith(route) || path.startsWith(`/api/v2/${route}`)

  return {
    fail(route: string, failure: Failure = {}) {
      failures.push({ route, failure, left: failure.times ?? Number.POSITIVE_INFINITY })
    },
    delay(route: string, ms: number) {
      delays = [...delays.filter((delay) => delay.route !== route), { route, ms }]
    },
    stopAnswering() {
      if (silence) return
      let end = () => {}
      const over = new Promise<void>((resolve) => {
        end = resolve
      })
      silence = { over, end }
    },
    recover() {
      failures = []
      delays = []
      silence?.end()
      silence = null
    },
    /** Waits as long as a fault says. Returns the reply that a fault puts in place of the right one, if any. */
    async strike({ path, body: said }: Call): Promise<Reply | undefined> {
      await silence?.over
      const delay = delays.find(({ route }) => concerns(route, path))
      if (delay) await new Promise((resolve) => setTimeout(resolve, delay.ms).unref())
      const isMeant = ({ about }: Failure) => !about || JSON.stringify(said ?? '').includes(about)
      const fault = failures.find(({ route, failure, left }) => left > 0 && concerns(route, path) && isMeant(failure))
      if (!fault) return undefined
      fault.left--
      const { status = 500, body, headers } = fault.failure
      return { ...refuse(status, '服务器开小差了，请稍后再试'), ...(body !== undefined && { body }), headers }
    },
  }
}
