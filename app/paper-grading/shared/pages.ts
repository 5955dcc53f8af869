import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [
  {
    page: 'paper-grading-embed',
    tool: { id: 'aiGrading', entries: [{ area: 'classroom', place: 7, id: 'paperGrading', label: '作业批改 / 收集' }] },
  },
] satisfies FeaturePage[]
