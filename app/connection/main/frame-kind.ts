import { type Fields, firstText } from '../../desktop/shared/read'
import { isStudentPointsRewardPayload } from '../shared/points-reward-label'
import { isDesktopClassAlreadyOnlineCode } from './device-registration-policy'

/** What a frame is about, as features ask for it. */
export type FrameKind =
  | 'identity:accepted'
  /** The class is logged in on another PC. */
  | 'class.already.online'
  /** The server's refusal of a request that carried a `clientRequestId`. */
  | 'request.failed'
  | 'pong'
  | 'renderer.pack.push'
  | 'desktop.update.queued'
  /** `desktop.update.check`, `.available` and `.force`. */
  | 'desktop.update'
  /** All of `file.transfer.*`. */
  | 'file.transfer'
  | 'voice.call'
  | 'camera.signal'
  | 'teacher.paper.sync'
  /** All of `desktop_quiz_*`. */
  | 'desktop.quiz'
  | 'points.reward'
  | 'broadcast.message'
  | 'notification.push'
  | 'class.todos.updated'
  | 'class.data.snapshot'
  | 'class.data.sync.completed'
  | 'classroom.plans.updated'
  | 'class.data.updated'
  | 'teacher.profile.updated'

const BEFORE_REWARDS = new Map<unknown, FrameKind>([
  ['identity:accepted', 'identity:accepted'],
  ['pong', 'pong'],
  ['renderer.pack.push', 'renderer.pack.push'],
  ['desktop.update.queued', 'desktop.update.queued'],
  ['desktop.update.check', 'desktop.update'],
  ['desktop.update.available', 'desktop.update'],
  ['desktop.update.force', 'desktop.update'],
  ['voice.call', 'voice.call'],
  ['camera.signal', 'camera.signal'],
  ['teacher.paper.sync', 'teacher.paper.sync'],
  ['desktop_quiz_sync', 'desktop.quiz'],
  ['desktop_quiz_start', 'desktop.quiz'],
  ['desktop_quiz_answer', 'desktop.quiz'],
  ['desktop_quiz_end', 'desktop.quiz'],
])

const AFTER_REWARDS = new Map<unknown, FrameKind>([
  ['broadcast.message', 'broadcast.message'],
  ['notification.push', 'notification.push'],
  ['class.todo.updated', 'class.todos.updated'],
  ['class.todos.updated', 'class.todos.updated'],
  ['class.data.snapshot', 'class.data.snapshot'],
  ['class.data.sync.completed', 'class.data.sync.completed'],
  ['classroom.plans.updated', 'classroom.plans.updated'],
  ['class.data.updated', 'class.data.updated'],
  ['teacher.profile.updated', 'teacher.profile.updated'],
])

/**
 * The kind of a frame; undefined if the client has no use for it. A reward may come as a broadcast or a notification, and counts as a
 * reward all the same.
 */
export function frameKind(frame: Fields): FrameKind | undefined {
  const { type } = frame
  if (type === 'error' && isDesktopClassAlreadyOnlineCode(frame.code)) return 'class.already.online'
  if (type === 'error' && firstText(frame, 'clientRequestId')) return 'request.failed'
  if (typeof type === 'string' && type.startsWith('file.transfer.')) return 'file.transfer'
  const isReward = () => [frame, frame.payload, frame.data].some(isStudentPointsRewardPayload)
  return BEFORE_REWARDS.get(type) ?? (isReward() ? 'points.reward' : AFTER_REWARDS.get(type))
}
