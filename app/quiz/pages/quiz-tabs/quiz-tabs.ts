import { ask, listen, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { drawIcons } from '../../../page-kit/icons'
import { createPanes } from '../../../page-kit/panes'
import { takeNoPress } from '../../../page-kit/take-no-press'

// The window holds the pages of both quizzes, which hear of everything themselves.

const ENDED_STAYS_MS = 60_000

const panes = createPanes(element('quizzes'))
let leaving: ReturnType<typeof setTimeout> | undefined

/** Whoever has turned to the other quiz meanwhile goes on with it. */
const leave = () => element('desktop-quiz').hidden || tell('close-quiz')

drawIcons()
takeNoPress()
element('minimize').onclick = () => tell('quiz-minimize-to-taskbar')
element('close').onclick = () => tell('close-quiz')

listen('desktop-quiz-gateway-message', ({ quiz, isNews }) => {
  if (isNews) panes.show('desktop-quiz')
  clearTimeout(leaving)
  // The window has come by itself and fills the screen: nobody else may be there to put it away.
  if (quiz.state === 'ended') leaving = setTimeout(leave, ENDED_STAYS_MS)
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
