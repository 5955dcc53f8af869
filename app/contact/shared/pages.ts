import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [
  {
    page: 'contact-teacher',
    tool: { id: 'contact', entries: [{ area: 'contact', place: 1, label: '联系老师' }], quickAction: { icon: 'message' } },
  },
] satisfies FeaturePage[]
