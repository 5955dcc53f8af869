import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [
  {
    page: 'points',
    classData: ['students', 'seatLayout', 'studentGroups'],
    tool: { id: 'points', entries: [{ area: 'tools', place: 5, label: '学生积分' }], quickAction: { icon: 'star' } },
  },
] satisfies FeaturePage[]
