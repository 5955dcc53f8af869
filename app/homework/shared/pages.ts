import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [
  {
    page: 'homework',
    classData: ['students', 'seatLayout', 'studentGroups'],
    tool: { id: 'homework', entries: [{ area: 'tools', place: 1, label: '收作业' }], quickAction: { icon: 'book' } },
  },
] satisfies FeaturePage[]
