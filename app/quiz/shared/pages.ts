import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [
  { page: 'quiz-full', tool: { id: 'quiz', entries: [{ area: 'classroom', place: 5, label: '无线作答' }] } },
] satisfies FeaturePage[]
