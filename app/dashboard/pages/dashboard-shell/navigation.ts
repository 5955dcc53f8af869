import { html, nothing, render } from 'lit-html'
import { chooseByKey } from '../../../page-kit/arrow-keys'
import { tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { type IconName, icon } from '../../../page-kit/icons'
import { type ToolEntry, V3NavigationConfig } from '../../shared/navigation-config'
import { createNavigationState, type Place } from '../../shared/navigation-state'
import type { SubTabs } from '../../shared/sub-tabs'
import { append as appendShortcuts } from './home-shortcuts'

/** The eight areas at the side, the entries of the current one at the foot, and the title above its tool. */
export function createNavigation({ show, chooseSubTab }: { show: (entry: ToolEntry) => void; chooseSubTab: (id: string) => void }) {
  const state = createNavigationState()
  /** The tabs of the settings, while these are shown. */
  let subTabs: SubTabs | undefined

  function go(place: Place, opens: Partial<ToolEntry> = {}) {
    subTabs = undefined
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

  /** What stands at the foot: the area's entries, or the tabs that the settings have told. */
  function tabsOf({ area, entry }: Place) {
    if (subTabs) return subTabs.tabs.map((tab) => ({ ...tab, choose: () => chooseSubTab(tab.id) }))
    return area.items.map(({ id, label }) => ({ id, label, selected: id === entry.id, choose: () => navigate(area.id, id) }))
  }

  function draw() {
    const place = state.place()
    if (!place) return
    const { area, entry } = place
    document.body.classList.toggle('exam-shell-active', entry.tool === 'exam')
    element('v3-section').textContent = area.label === entry.label ? '' : area.label
    // Replaced even when it reads the same: this is how others see that the tool may have changed.
    element('v3-page-title').replaceChildren(subTabs?.label || entry.label)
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
    tabs.ariaLabel = subTabs ? subTabs.label || '子设置' : `${area.label}功能`
    render(
      tabsOf(place).map(
        ({ id, label, selected, choose }) =>
          html`<button role="tab" data-v3-entry=${id} aria-selected=${selected} tabindex=${selected ? 0 : -1} @click=${choose}>${label}</button>`,
      ),
      tabs,
    )
    // The chosen tab stands in the middle, so that a mouse reaches the next ones where not all tabs fit.
    tabs.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest', inline: 'center' })

    const shortcuts = element('home-shortcuts')
    shortcuts.hidden = area.id !== 'overview'
    if (!shortcuts.hidden) appendShortcuts(shortcuts, navigate, draw)
  }

  element('v3-subtabs').onkeydown = chooseByKey
  element('v3-contact-call').onclick = () => tell('open-voice-call')

  return {
    navigate,
    /** Goes to a tool, for callers that do not know its place in the navigation. */
    switchTool(tool: string) {
      const place = state.enterTool(tool)
      if (place) go(place)
      else console.warn('[Dashboard] unknown tool:', tool)
    },
    showSubTabs(told: SubTabs) {
      if (state.place()?.area.id !== 'settings') return
      subTabs = told
      draw()
    },
    getState() {
      const place = state.place()
      return { area: place?.area.id, entry: place?.entry.id, tool: place?.entry.tool }
    },
    definitions: V3NavigationConfig,
  }
}
