import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [
  {
    page: 'ai-assistant',
    tool: { id: 'ai', entries: [{ area: 'classroom', place: 8, label: 'AI助手' }], quickAction: { icon: 'sparkle' } },
  },
] satisfies FeaturePage[]
