import { element } from '../../../page-kit/element'
import { drawIcons } from '../../../page-kit/icons'

// Stands in for a tool that this version of the client does not have yet.
const tool = new URLSearchParams(location.search).get('tool') ?? ''
element('tool').textContent = document.title = tool
drawIcons()
