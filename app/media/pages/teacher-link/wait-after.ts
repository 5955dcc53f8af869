const WAITS_MS = [5000, 15_000, 30_000, 60_000, 120_000] as const

/** How long to wait after so many failures in a row, and how many count from then on: it never gives up. */
export const waitAfter = (failures: number) =>
  failures > WAITS_MS.length
    ? { wait: WAITS_MS[4], failures: 1 }
    : { wait: WAITS_MS[Math.max(failures, 1) - 1] as number, failures: Math.max(failures, 1) }
