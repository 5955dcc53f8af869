import type * as connection from '../../connection/shared/channels'
import type * as desktop from './desktop-channels'

// Every message channel of the client, joined from its features. A message carries at most one value.
export type Requests = desktop.Requests & connection.Requests
export type Messages = desktop.Messages & connection.Messages
export type Pushes = desktop.Pushes & connection.Pushes
