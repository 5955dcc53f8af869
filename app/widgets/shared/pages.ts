import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [
  { page: 'course-display-unified', classData: ['courses', 'periods', 'weeklyDuty', 'dutyDisplayConfig', 'students'] },
  { page: 'ai-floating-icon', classData: ['periods'] },
] satisfies FeaturePage[]
