import { fields, firstText, text } from '../../../desktop/shared/read'
import { ask, listen, tell } from '../../../page-kit/channels'
import { drawIcons } from '../../../page-kit/icons'
import { V3NavigationConfig } from '../../shared/navigation-config'
import { readSubTabs } from '../../shared/sub-tabs'
import { startConnectionRow } from './connection-row'
import { startExitMenu } from './exit-menu'
import { createFrames } from './frames'
import { append } from './home-shortcuts'
import { createNavigation } from './navigation'
import { showClassIdentity, startSidebar } from './sidebar'
import { startUpdateCard } from './update-card'
import { viewportMode } from './viewport-mode'
import { startWindowButtons } from './window-buttons'

drawIcons()
startSidebar()
startWindowButtons()
startExitMenu()
startUpdateCard()
startConnectionRow()

// Whatever comes before the frames know their pages waits, in its order.
const frames = ask('get-dashboard-pages').then(createFrames)
const withFrames = (act: (shown: Awaited<typeof frames>) => void) => void frames.then(act)
const navigation = createNavigation({
  show: (entry) => withFrames((shown) => shown.show(entry)),
  chooseSubTab: (id) => withFrames((shown) => shown.tell('v3-subtab-chosen', { id })),
})
const { navigate, switchTool } = navigation

function triggerSeatRandomCall() {
  withFrames(({ wantSeatCall }) => wantSeatCall())
  switchTool('seats')
}

// The features that add to this page find it by these names.
Object.assign(window, { switchTool, triggerSeatRandomCall, V3Navigation: navigation, V3NavigationConfig, V3HomeShortcuts: { append } })

listen('switch-dashboard-tab', switchTool)
listen('trigger-seat-random-call', triggerSeatRandomCall)
listen('edge-shortcuts-open-settings', (group) => {
  if (group === 'shortcuts' || group === 'wallpaper') navigate('settings', 'settings', { category: 'displayTab', group })
})
listen('auth-data', (auth) => {
  showClassIdentity({ schoolName: text(auth.schoolName), className: text(auth.className) })
  withFrames(({ logIn }) => logIn(auth))
})

// News for the tool that is shown. The home page gets what changes on it; nothing is kept for later, a page reads when it comes.
listen('dashboard-message', ({ type, payload }) => {
  withFrames((shown) => shown.tell(type, payload, type === 'dashboard-client-class-data-updated' ? undefined : 'welcome'))
})

const fromTool: Record<string, (payload: unknown) => void> = {
  'dashboard-switch-tool': (wanted) => switchTool(text(wanted) || firstText(wanted, 'toolId')),
  'v3-subtabs': (told) => navigation.showSubTabs(readSubTabs(told)),
  'v3-open-recurring'(wanted) {
    const group = firstText(wanted, 'group')
    if (['custom', 'builtin', 'tasks'].includes(group)) navigate('recurring', group)
  },
  'v3-open-settings'(wanted) {
    const [category, group] = [firstText(wanted, 'category'), firstText(wanted, 'group')]
    if (['classroomScheduleTab', 'displayTab'].includes(category)) navigate('settings', 'settings', { category, group })
  },
}
window.addEventListener('message', ({ source, data }) => {
  const { type, payload } = fields(data)
  withFrames(({ isToolFrame }) => isToolFrame(source) && fromTool[text(type)]?.(payload))
})

const tellViewport = () => withFrames((shown) => shown.tell('dashboard-viewport-mode', viewportMode(window)))
window.addEventListener('resize', tellViewport)

navigate('overview')
tell('request-auth-data')
