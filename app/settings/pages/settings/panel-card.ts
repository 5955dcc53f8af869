import { html, nothing, render } from 'lit-html'
import { failure, type Outcome } from '../../../desktop/shared/outcome'
import { textForPeople } from '../../../page-kit/channels'
import { clauses } from '../../../page-kit/clauses'
import { showToast } from '../../../page-kit/dialogs'
import { icon } from '../../../page-kit/icons'
import type { SettingsForm, SettingsPanel } from '../../kit/settings-panel'
import { type SettingsTab, settingsTabs } from '../../shared/settings-category-routes'
import { type Draft, editsOf, follow, isEdited, settle } from './draft'

/** Long enough to read what is to be done about it. */
const WARNING_MS = 8000

export type PanelCard = ReturnType<typeof createPanelCard>

/** Keeps one panel's values and draws its card. `changed` hears when there may be more or less to save. */
export function createPanelCard(panel: SettingsPanel, needs: { changed: () => void; show: SettingsForm['show'] }) {
  const card = document.createElement('section')
  card.className = 'card panel'
  card.hidden = true
  let tab = panel.tabs[0] as SettingsTab
  /** Undefined until the values have been read once. */
  let draft: Draft<object> | undefined
  let failed = false
  let busy = false
  let said: { text: string; warning: boolean } | undefined
  const hasFooter = panel.save !== undefined || panel.drawButtons !== undefined
  /** Rises whenever what is being read may have grown old. */
  let epoch = 0
  /** Rises with each class that logs in. */
  let generation = 0
  /** What was told while values were being read, which may be newer than they are. */
  let toldMeanwhile = {}

  const form: SettingsForm = {
    get tab() {
      return tab
    },
    get values() {
      return known().values
    },
    get stored() {
      return known().stored
    },
    get busy() {
      return busy
    },
    get isSettled() {
      return !card.hidden && draft !== undefined && !isEdited(draft)
    },
    edit(changes, text) {
      said = text ? { text, warning: false } : undefined
      change({ ...known(), values: { ...known().values, ...changes } })
    },
    save,
    async run(act) {
      await work(async () => {
        const outcome = await act()
        if (outcome) say(outcome, '操作失败。', '已完成。')
      }, '操作失败。')
      await load()
    },
    show: needs.show,
    redraw: draw,
  }

  function known() {
    if (!draft) throw new Error(`${panel.id} has not been read`)
    return draft
  }

  function change(next: Draft<object>) {
    draft = next
    draw()
    needs.changed()
  }

  async function load() {
    const ticket = ++epoch
    toldMeanwhile = {}
    failed = false
    draw()
    try {
      const loaded = await panel.load()
      // Whatever was saved or read since then is newer.
      if (ticket !== epoch) return
      const stored = { ...loaded, ...toldMeanwhile }
      change(draft ? follow(draft, stored) : { stored, values: stored })
    } catch (error) {
      console.warn('[settings]', panel.id, error)
      if (ticket !== epoch) return
      failed = true
      draw()
    }
  }

  async function save() {
    if (!draft || busy || !panel.save) return
    const edited = editsOf(draft)
    const asked = generation
    await work(async () => {
      const outcome = await panel.save?.(edited, form)
      if (!outcome || asked !== generation) return
      if (outcome.success) change(settle(known(), edited, outcome.stored))
      say(outcome, '保存失败。', panel.saved ?? '已保存。')
    }, '保存失败。')
  }

  /** One thing at a time: a second press does nothing while the first still works. */
  async function work(act: () => Promise<void>, otherwise: string) {
    if (busy) return
    busy = true
    epoch += 1
    said = undefined
    draw()
    try {
      await act()
    } catch (error) {
      console.warn('[settings]', panel.id, error)
      say(failure(textForPeople(error)), otherwise)
    }
    busy = false
    draw()
  }

  function say(outcome: Outcome<{ warning?: boolean }>, otherwise: string, done = '') {
    const { success, message } = outcome
    const text = message || (success ? done : otherwise)
    const warning = !success || outcome.warning === true
    if (hasFooter) said = { text, warning }
    else showToast(text, { danger: !success, milliseconds: warning ? WARNING_MS : undefined })
  }

  function draw() {
    if (card.hidden) return
    const heading = textFor(tab, panel.title) ?? settingsTabs.find(({ id }) => id === tab)?.label
    const note = textFor(tab, panel.note)
    render(
      html`
        <header><h2>${heading}</h2>${note ? html`<p>${clauses(note)}</p>` : nothing}</header>
        <div class="scroll">${drawContent()}</div>
        ${hasFooter ? drawFooter() : nothing}`,
      card,
    )
  }

  function drawContent() {
    if (draft) return panel.draw(form)
    if (!failed) return html`<p class="empty"><span class="spinner"></span>正在读取…</p>`
    return html`
      <div class="empty" role="alert">
        ${icon('warning')}<b>设置读取失败，请重试。</b>
        <button class="button soft" @click=${load}>重新读取</button>
      </div>`
  }

  function drawFooter() {
    const label = panel.save && (panel.saveLabel?.(tab) ?? '保存')
    return html`
      <footer>
        <p class="status" role="status" data-tone=${said?.warning ? 'warn' : 'good'}>${said?.text}</p>
        ${draft && panel.drawButtons?.(form)}
        ${label ? html`<button class="button" ?disabled=${busy || !draft} @click=${save}>${label}</button>` : nothing}
      </footer>`
  }

  panel.follow?.((changes) => {
    toldMeanwhile = { ...toldMeanwhile, ...changes }
    if (draft) change(follow(draft, changes))
  })

  return {
    panel,
    element: card,
    isEdited: () => draft !== undefined && isEdited(draft),
    open(next: SettingsTab) {
      tab = next
      card.hidden = false
      return load()
    },
    close() {
      card.hidden = true
      said = undefined
    },
    /** For another class: nothing that was read or edited counts any more. */
    forget() {
      epoch += 1
      generation += 1
      draft = undefined
      said = undefined
      if (!card.hidden) void load()
    },
  }
}

const textFor = (tab: SettingsTab, text: SettingsPanel['title']) => (typeof text === 'function' ? text(tab) : text)
