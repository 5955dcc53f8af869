import { setting } from '../../desktop/shared/setting'
import type { FloatingDisplayMode } from './floating-display'

const displayMode = (key: string) =>
  setting<FloatingDisplayMode | undefined>(key, (stored) => (['always', 'break', 'never'] as const).find((mode) => mode === stored))

export const leaveAttendanceDisplayMode = displayMode('leaveAttendanceDisplayMode')
export const aiFloatDisplayMode = displayMode('aiFloatDisplayMode')
