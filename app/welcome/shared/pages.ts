import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [
  {
    page: 'welcome',
    classData: ['courses', 'periods', 'todos', 'dutyToday', 'attendanceToday', 'safety', 'students'],
    tool: {
      id: 'welcome',
      entries: [{ area: 'overview', place: 1, id: 'overview', label: '班级概况' }],
      quickAction: { id: 'home', label: '主界面', icon: 'home' },
    },
  },
] satisfies FeaturePage[]
