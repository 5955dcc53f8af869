import type { FeaturePage } from '../../dashboard/shared/feature-page'

const opens = (place: number, mode: string, label: string) => ({ area: 'classroom', place, id: mode, label, mode }) as const

export default [
  {
    page: 'classroom-launcher',
    tool: {
      id: 'classroomLauncher',
      entries: [
        opens(1, 'reading', '早读'),
        opens(2, 'noon', '午读'),
        opens(3, 'study', '自习'),
        { area: 'tools', place: 3, id: 'smart-attendance', label: '智能考勤', mode: 'attendance' },
      ],
    },
  },
  { page: 'classroom-mode', classData: ['seatLayout', 'students'] },
] satisfies FeaturePage[]
