/** Short secrets at rest, readable only by the user's own account on this PC. */
export interface ProtectedText {
  /** One text, told apart from a plain one. */
  protect(plain: string): string
  /** A plain text comes back as it is; one that cannot be read (another user, another PC) is undefined. */
  unprotect(stored: string): string | undefined
}
