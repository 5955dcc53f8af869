import type { FeaturePage } from '../../dashboard/shared/feature-page'

export default [
  {
    page: 'electronic-schedule',
    classData: ['courses', 'periods'],
    tool: { id: 'schedule', entries: [{ area: 'tools', place: 7, label: '课程表' }], quickAction: { id: 'courses', icon: 'calendar' } },
  },
  {
    page: 'duty-schedule',
    classData: ['weeklyDuty', 'students'],
    tool: { id: 'duty', entries: [{ area: 'tools', place: 8, label: '值日生表' }], quickAction: { icon: 'broom' } },
  },
  {
    page: 'seat-display',
    classData: ['seatLayout'],
    tool: { id: 'seats', entries: [{ area: 'tools', place: 9, label: '座位表' }], quickAction: { icon: 'seats' } },
  },
  {
    page: 'class-cadres',
    classData: ['cadres', 'students'],
    tool: { id: 'cadres', entries: [{ area: 'tools', place: 10, label: '班干部' }], quickAction: { icon: 'people' } },
  },
] satisfies FeaturePage[]
