import { firstPresent, text } from '../../desktop/shared/read'

const REWARDS = new Set([
  'student.points.reward',
  'student.points.rewarded',
  'student_points_reward',
  'points.reward',
  'points_reward',
  'reward.points',
  'score.reward',
])

/** Whether a record announces points for a student, however its sender has labelled it. */
export function isStudentPointsRewardPayload(value: unknown): boolean {
  const labels = [
    firstPresent(value, 'type', 'message_type', 'messageType'),
    firstPresent(value, 'eventType', 'event_type', 'action'),
    firstPresent(value, 'moduleName', 'module_name', 'module'),
  ]
  return labels.some((label) => REWARDS.has(text(label).toLowerCase()))
}
