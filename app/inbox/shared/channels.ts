import type { InboxMessageRecord } from './inbox-message'
import type { InboxQuery } from './inbox-query'

/** One page of what the class was sent. */
export interface InboxPage {
  messages: readonly InboxMessageRecord[]
  /** The number of this page: the last one where the query wanted a later one. */
  page: number
  pages: number
  /** How many messages the query finds, and how many there are. */
  found: number
  total: number
  /** Whether the school's own list is in it. */
  history: 'asked' | 'known' | 'failed'
}

declare module '../../desktop/shared/channels' {
  interface Requests {
    'read-inbox': (query: InboxQuery) => InboxPage
    /** Deletes messages for good, on this PC alone. Answers how many of them were there. */
    'delete-inbox-messages': (ids: readonly string[]) => number
  }

  interface Messages {
    /** The inbox is looked at: the school is asked again. */
    'refresh-inbox': () => void
    /** The class wants to answer a message, by its id here. */
    'answer-inbox-message': (id: string) => void
  }

  interface Pushes {
    /** To the pages that show what the class was sent: something new has come, or what there was has changed. */
    'inbox-changed': (change: { isNew: boolean }) => void
  }
}
