import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [
  {
    page: 'violations',
    classData: ['students', 'seatLayout', 'studentGroups'],
    tool: { id: 'violations', entries: [{ area: 'tools', place: 4, label: '违纪登记' }], quickAction: { icon: 'warning' } },
  },
] satisfies FeaturePage[]
