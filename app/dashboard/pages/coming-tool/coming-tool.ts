import { element } from '../../../page-kit/element'
import { drawIcons } from '../../../page-kit/icons'
import { tellShell } from '../../kit/shell-messages'

// Stands in for a tool that this version of the client does not have yet.
const tool = new URLSearchParams(location.search).get('tool') ?? ''
element('tool').textContent = document.title = tool
drawIcons()

// In the main window there are other tools to go on with.
const others = element('others')
others.hidden = parent === window
others.onclick = ({ target }) => {
  const chosen = (target as HTMLElement).dataset.tool
  if (chosen) tellShell('dashboard-switch-tool', chosen)
}
