/** How something is. What wants attention and what has failed are told apart from what is well at a glance. */
export type StatusText = string | { text: string; tone: 'warn' | 'danger' }

export const wantsAttention = (text: string): StatusText => ({ text, tone: 'warn' })
export const hasFailed = (text: string): StatusText => ({ text, tone: 'danger' })
