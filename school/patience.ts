/**
 * For what comes within a second as a rule. When all tests run at once this machine is busy for long, and nothing is to
 * fail by that; whoever waits for a single one wants to know soon.
 */
export const patienceMs = Number(process.env.PATIENCE_MS ?? 30_000)
