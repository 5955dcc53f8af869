import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [
  {
    page: 'attendance',
    classData: ['students', 'seatLayout', 'studentGroups', 'periods'],
    tool: {
      id: 'attendance',
      entries: [{ area: 'tools', place: 2, label: '考勤记录' }],
      quickAction: { id: 'attendanceRecords', icon: 'attendance' },
    },
  },
] satisfies FeaturePage[]
