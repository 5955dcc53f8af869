import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import { fromWindow } from '../../desktop/main/senders'

/** The window that shows the class who leads. */
export function createRankingWindow({
  openPage,
  placement,
  windowTitles,
  channels,
  senders,
}: Pick<Core, 'openPage' | 'placement' | 'windowTitles' | 'channels' | 'senders'>) {
  const ranking = createFeatureWindow(() =>
    openPage({
      page: 'ranking',
      options: placement.fitBusinessWindowOptions({ width: 1200, height: 900, title: windowTitles.ranking, frame: false }),
    }),
  )
  channels.hear('open-ranking', senders.anyPage, () => void ranking.open())
  channels.hear('close-ranking-window', fromWindow(ranking.current), ranking.close)
  return { close: ranking.close }
}
