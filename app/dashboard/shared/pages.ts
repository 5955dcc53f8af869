import type { FeaturePage } from './feature-page'

/** Tools that are still to come: the navigation shows them, and `coming-tool` stands in for them. Each goes to its feature with its page. */
export default [
  {
    page: 'ai-assistant',
    tool: { id: 'ai', entries: [{ area: 'classroom', place: 8, label: 'AI助手' }], quickAction: { icon: 'sparkle' } },
  },
] satisfies FeaturePage[]
