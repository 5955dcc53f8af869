import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [
  {
    page: 'daily-question',
    classData: ['students', 'dailyCatalog'],
    tool: { id: 'dailyQuestion', entries: [{ area: 'classroom', place: 6, label: '每日一练' }], quickAction: { icon: 'question' } },
  },
] satisfies FeaturePage[]
