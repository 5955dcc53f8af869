// Every message channel of the client. Each feature adds its own to these, in its `shared/channels.ts`:
//
//   declare module '../../desktop/shared/channels' {
//     interface Requests {
//       'get-something': (wanted: Wanted) => Something
//     }
//   }
//
// A message carries at most one value. Two features that claim one name with different types are refused.

/** What pages ask. */
// biome-ignore lint/suspicious/noEmptyInterface: the features fill it.
export interface Requests {}

/** What pages say without waiting for an answer. */
// biome-ignore lint/suspicious/noEmptyInterface: the features fill it.
export interface Messages {}

/** What the main process announces. */
// biome-ignore lint/suspicious/noEmptyInterface: the features fill it.
export interface Pushes {}
