import { html } from 'lit-html'
import { icon } from '../../app/page-kit/icons'
import { addRequest, school } from './kit'

addRequest(({ exitApproval }) =>
  exitApproval.waiting.map(
    ({ id, kind, code }) => html`<div class="card request">
      <span class="sign">${icon('logout')}</span>
      <div class="grow"><b>${kind === 'quit_app' ? '教室申请退出程序' : '教室申请退出登录'}</b><p>也可以告诉班级退出码 ${code}。</p></div>
      <button class="button quiet" @click=${() => school.exitApproval.answer(id, 'rejected')}>拒绝</button>
      <button class="button" @click=${() => school.exitApproval.answer(id, 'approved')}>同意</button>
    </div>`,
  ),
)
