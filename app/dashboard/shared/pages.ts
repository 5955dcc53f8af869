import type { FeaturePage } from './feature-page'

/** Tools that are still to come: the navigation shows them, and `coming-tool` stands in for them. Each goes to its feature with its page. */
export default [
  {
    page: 'paper-grading-embed',
    tool: { id: 'aiGrading', entries: [{ area: 'classroom', place: 7, id: 'paperGrading', label: '作业批改 / 收集' }] },
  },
  {
    page: 'ai-assistant',
    tool: { id: 'ai', entries: [{ area: 'classroom', place: 8, label: 'AI助手' }], quickAction: { icon: 'sparkle' } },
  },
] satisfies FeaturePage[]
