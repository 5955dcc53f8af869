/**
 * How long tests wait for what usually comes within a second. When all tests run at once, the machine is busy and
 * `PATIENCE_MS` makes it longer; whoever runs a single test wants to know soon that it fails.
 */
export const patienceMs = Number(process.env.PATIENCE_MS ?? 30_000)
