// Every page has this without asking for it. Children press twice, and the second press lands on whatever the first one
// has brought under the finger: 连接 has become 断开, the next question is there. Such a place takes no press for a moment.
// A press elsewhere always counts, and so does a second one on a button that still does the same: a key, plus, minus.
//
// Each finger has a press of its own. The browser clicks only for one that is alone on the board and soon gone: not for two pupils
// who press at once, nor while a sleeve lies there, nor for somebody who presses firmly. These presses are clicked by the page.

import { followClicks } from './browser-clicks'
import { followFingers, followFingersOfHost } from './finger-presses'

followClicks()
followFingers()
followFingersOfHost()
