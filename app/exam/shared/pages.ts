import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [
  {
    page: 'exam-display',
    tool: { id: 'exam', entries: [{ area: 'classroom', place: 4, label: '考试大屏' }], quickAction: { icon: 'monitor' } },
  },
] satisfies FeaturePage[]
