import { mediaAddress } from '../shared/display-text'

/**
 * Makes addresses that broadcasts name into ones that the client may open: the school's or any other HTTP server, or
 * a file of this PC. Everything else, another PC's shared folder included, comes out empty.
 */
export function createFileAddress({
  legacyHost,
  currentHost,
  resolveServerUrl,
}: {
  /** An older server whose addresses are still in circulation; empty when there is none. */
  legacyHost: () => string
  currentHost: () => string
  resolveServerUrl: (path: string) => string
}) {
  return (given: string): string => {
    // Older servers put voice messages in quotes.
    const plain = given.trim().replace(/"/g, '')
    const address = legacyHost() ? plain.replace(legacyHost(), currentHost()) : plain
    return /^\/[^/\\]/.test(address) ? resolveServerUrl(address) : mediaAddress(address)
  }
}
