import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [{ page: 'smart-attendance', classData: ['students', 'seatLayout', 'studentGroups'] }] satisfies FeaturePage[]
