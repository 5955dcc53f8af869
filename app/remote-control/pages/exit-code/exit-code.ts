import { html } from 'lit-html'
import { CODE_LENGTH } from '../../../desktop/shared/code-length'
import { ask, tell } from '../../../page-kit/channels'
import { createDigitPad } from '../../../page-kit/digit-pad'
import { element } from '../../../page-kit/element'
import { drawIcons } from '../../../page-kit/icons'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { drawWindowHead } from '../../../page-kit/window-head'

takeNoPress()
drawIcons()
drawWindowHead()
createDigitPad(element('pad'), {
  placeholder: `${CODE_LENGTH} 位退出码`,
  action: '确认退出码',
  done: '退出码已通过。',
  legible: true,
  send: (code) => ask('submit-exit-approval-code', code),
  beside: html`<button type="button" class="button quiet" @click=${() => tell('cancel-exit-approval')}>取消退出</button>`,
}).reset(`请输入教师提供的 ${CODE_LENGTH} 位退出码。`)

ask('get-exit-approval-request').then(
  ({ title, requestId, expiresAt }) => {
    document.title = title
    drawWindowHead()
    // As the school wrote it: the teacher's phone shows the same.
    const until = expiresAt.replace('T', ' ').slice(0, 19) || '5 分钟'
    element('request').textContent = `申请编号：${requestId || '-'}\n有效期至：${until}`
  },
  (error) => console.error('[exit]', error),
)
