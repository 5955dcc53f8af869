import { ask, listen, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { drawIcons } from '../../../page-kit/icons'
import { createPanes } from '../../../page-kit/panes'
import { takeNoPress } from '../../../page-kit/take-no-press'

// The window holds the pages of both quizzes, which hear of everything themselves.

const panes = createPanes(element('quizzes'))

drawIcons()
takeNoPress()
element('minimize').onclick = () => tell('quiz-minimize-to-taskbar')
element('close').onclick = () => tell('close-quiz')

listen('desktop-quiz-gateway-message', ({ isNews }) => {
  if (isNews) panes.show('desktop-quiz')
})
ask('read-desktop-quiz').then(
  ({ state }) => {
    if (state === 'received' || state === 'running') panes.show('desktop-quiz')
  },
  (error) => console.error('[quiz]', error),
)
ask('get-quiz-pages').then(
  (pages) => {
    for (const [page, address] of Object.entries(pages)) {
      const frame = element(page) as HTMLIFrameElement
      frame.contentWindow?.location.replace(address)
    }
  },
  (error) => console.error('[quiz]', error),
)
