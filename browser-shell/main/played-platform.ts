/** The system that the client is to take this PC for, `win32` as a rule; its programs are then played too. */
export const playedPlatform = process.env.BROWSER_SHELL_PLATFORM
