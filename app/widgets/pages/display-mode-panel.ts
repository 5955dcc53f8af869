import { html } from 'lit-html'
import { ask, listen, tell } from '../../page-kit/channels'
import { choice } from '../../settings/kit/settings-fields'
import type { SettingsPanel } from '../../settings/kit/settings-panel'
import type { FloatingDisplayMode } from '../shared/floating-display'

type Values = {
  displayMode: FloatingDisplayMode
  /** Something else takes the widget's place now, so that it cannot be opened. */
  isReplaced?: boolean
}

interface SwitchedWidget extends Pick<SettingsPanel<Values>, 'id' | 'tabs' | 'title' | 'note' | 'saved'> {
  name: 'leave' | 'ai'
  /** What people call it on the buttons. */
  called: string
  saveLabel: string
  help?: string
  modeId: string
  read: 'get-leave-attendance-settings' | 'get-ai-float-settings'
  save: 'save-leave-attendance-setting' | 'save-ai-float-setting'
  open: 'open-leave-attendance-floating' | 'open-ai-floating-icon'
  news: 'leave-attendance-settings-updated' | 'ai-float-settings-updated'
}

/** The card of a floating widget that people only switch on and off. */
export function displayModePanel(widget: SwitchedWidget): SettingsPanel<Values> {
  const { id, tabs, title, note, saved, called } = widget
  return {
    ...{ id, tabs, title, note, saved },
    load: async () => ({ displayMode: (await ask(widget.read)).displayMode }),
    follow: (take) => void listen(widget.news, ({ displayMode }) => take({ displayMode })),
    save: ({ displayMode }) => ask(widget.save, { displayMode }),
    saveLabel: () => widget.saveLabel,
    draw: (form) =>
      choice(form, 'displayMode', {
        id: widget.modeId,
        label: '显示方式',
        help: widget.help,
        options: { always: '一直显示', break: '仅课间显示', never: '不显示' },
      }),
    drawButtons: (form) => html`
      <button class="button quiet" ?disabled=${form.busy || form.values.isReplaced} @click=${() => tell(widget.open)}>打开${called}</button>
      <button class="button quiet" ?disabled=${form.busy}
        @click=${() => form.run(() => ask('disable-settings-floating-window', widget.name))}>关闭${called}</button>`,
  }
}
