import { html, nothing, render } from 'lit-html'
import { chooseByKey } from '../../../page-kit/arrow-keys'
import { tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { type IconName, icon } from '../../../page-kit/icons'
import { type NavigationEntry, type ToolEntry, V3NavigationConfig } from '../../shared/navigation-config'
import { createNavigationState } from '../../shared/navigation-state'
import { append as appendShortcuts } from './home-shortcuts'

/** The eight areas at the side, the entries of the current one at the foot, and the title above its tool. */
export function createNavigation({ show }: { show: (entry: ToolEntry) => void }) {
  const state = createNavigationState()

  function go(place: ReturnType<typeof state.place>, opens: Partial<ToolEntry> = {}) {
    if (!place) return
    draw()
    show({ ...place.entry, ...opens })
  }

  /** Goes to an entry of an area: the named one, else the one last chosen there. */
  function navigate(areaId: string, entryId?: string, opens?: Partial<ToolEntry>) {
    const found = state.find(areaId, entryId)
    if (!found) return
    const { area, entry } = found
    if ('action' in entry) tell(entry.action)
    else go(state.enter({ area, entry }), opens)
  }

  function draw() {
    const place = state.place()
    if (!place) return
    const { area, entry } = place
    document.body.classList.toggle('exam-shell-active', entry.tool === 'exam')
    element('v3-section').textContent = area.label === entry.label ? '' : area.label
    // Replaced even when it reads the same: this is how others see that the tool may have changed.
    element('v3-page-title').replaceChildren(entry.label)
    element('connection').hidden = entry.tool !== 'welcome'
    element('v3-contact-call').hidden = entry.tool !== 'contact'

    render(
      V3NavigationConfig.map(
        ({ id, label, icon: name }) =>
          html`<button class="v3-primary-button" title=${label} aria-current=${id === area.id ? 'page' : nothing}
            @click=${() => navigate(id)}>${icon(name as IconName)}<span class="label">${label}</span></button>`,
      ),
      element('v3-primary'),
    )

    const tabs = element('v3-subtabs')
    tabs.setAttribute('role', area.id === 'overview' ? 'toolbar' : 'tablist')
    tabs.ariaLabel = `${area.label}功能`
    const tab = ({ id, label }: NavigationEntry) =>
      html`<button role="tab" data-v3-entry=${id} aria-selected=${id === entry.id} tabindex=${id === entry.id ? 0 : -1}
        @click=${() => navigate(area.id, id)}>${label}</button>`
    render(area.items.map(tab), tabs)
    tabs.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' })

    const shortcuts = element('home-shortcuts')
    shortcuts.hidden = area.id !== 'overview'
    if (!shortcuts.hidden) appendShortcuts(shortcuts, navigate, draw)
  }

  element('v3-subtabs').onkeydown = chooseByKey
  element('v3-contact-call').onclick = () => tell('open-voice-call')

  return {
    navigate,
    /** For whoever knows only the tool. */
    switchTool(tool: string) {
      const place = state.enterTool(tool)
      if (place) go(place)
      else console.warn('[Dashboard] unknown tool:', tool)
    },
    getState() {
      const place = state.place()
      return { area: place?.area.id, entry: place?.entry.id, tool: place?.entry.tool }
    },
    definitions: V3NavigationConfig,
  }
}
