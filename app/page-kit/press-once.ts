// Every page has this without asking for it. Children press twice, and the second press lands on whatever the first one
// has brought under the finger: 连接 has become 断开, the next question is there. Such a place takes no press for a moment.
// A press elsewhere always counts, and so does a second one on a button that still does the same: a key, plus, minus.
//
// resting-places.ts   where presses count, and where they do not for a moment
// press-meaning.ts    what a press is for
// fingers.ts          what is known of a finger
// browser-clicks.ts   what the browser does by itself, and where the page does it instead

import { clickForFingers, followClicks } from './browser-clicks'
import { followFingers } from './fingers'

followClicks()
followFingers()
clickForFingers()
