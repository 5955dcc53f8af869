import { html, nothing } from 'lit-html'
import type { WelcomeQuoteSettings } from '../../display-settings/shared/display-settings'
import { clauses } from '../../page-kit/clauses'
import type { SettingsForm } from './settings-panel'

type Values = Pick<WelcomeQuoteSettings, 'mainWindowManualExpandOnly'>

/** Says above settings of the main window's coming and going that 系统模式 leaves them without effect, and leads to its switch. */
export const systemModeNotice = (form: SettingsForm<Values>, settings: string) =>
  form.values.mainWindowManualExpandOnly
    ? html`
      <div class="notice warn" role="status">
        <p class="grow">${clauses(`系统模式已开启，${settings}暂不起作用。`)}</p>
        <button class="button quiet" @click=${() => form.show('general/system', 'mainWindowManualExpandOnlyBtn')}>到“启动与托盘”关闭 ›</button>
      </div>`
    : nothing
