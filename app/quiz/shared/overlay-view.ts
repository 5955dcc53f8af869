import type { PresentationState } from './channels'
import { numbersGiven } from './distribution'

/** Pupils may give as many numbers as there are pupils, and all stand on one line. */
const MOST_NUMBERS = 8

/** What stands above slides, in the words that a class reads. */
export interface OverlayView {
  title: string
  options: { label: string; count: number }[]
  answered: string
  phase: '作答中' | '已结束' | '待开始'
  /** What the one large button does. */
  main: { text: string; action: 'start' | 'stop' | 'restart' | undefined }
}

const SIGNS: Readonly<Record<string, string>> = { T: '✓', F: '×' }

export function overlayView({ config, current, statistics, available }: PresentationState): OverlayView {
  const { options, total, expected } = statistics
  const mode = current?.mode ?? config?.mode
  const given = current?.keys ?? config?.keys ?? []
  const keys =
    mode === 'number' ? numbersGiven(options, MOST_NUMBERS) : mode === 'boolean' ? ['T', 'F'] : given.length ? given : ['A', 'B', 'C', 'D']
  const isOn = current?.status === 'active'
  return {
    title: `第 ${config?.number ?? 1} 题`,
    options: keys.map((key) => ({ label: mode === 'boolean' ? (SIGNS[key] ?? key) : key, count: options[key] ?? 0 })),
    answered: `${total}/${expected}`,
    phase: isOn ? '作答中' : current ? '已结束' : '待开始',
    main: !available
      ? { text: '请选择题目', action: undefined }
      : isOn
        ? { text: '结束答题', action: 'stop' }
        : current
          ? { text: '重新开始', action: 'restart' }
          : { text: '开始答题', action: 'start' },
  }
}
