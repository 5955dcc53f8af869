import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [
  {
    page: 'data-collection-hub',
    classData: ['students', 'seatLayout', 'studentGroups'],
    tool: { id: 'dataCollection', entries: [{ area: 'tools', place: 6, label: '数据收集' }], quickAction: { icon: 'paper' } },
  },
] satisfies FeaturePage[]
