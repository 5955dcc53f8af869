import { html, nothing } from 'lit-html'
import { icon } from '../../app/page-kit/icons'
import { addRequest, school } from './kit'

addRequest(({ login: scan }) =>
  scan
    ? html`<div class="card request">
      <span class="sign">${icon('qr')}</span>
      <div class="grow"><b>${scan === 'scanned' ? '已扫码，等您确认' : '教室屏幕上有一个登录二维码'}</b><p>代替手机扫码，再由教室选择班级。</p></div>
      <button class="button quiet" @click=${() => school.login.answerScan('cancelled')}>取消</button>
      <button class="button" @click=${() => school.login.answerScan('success')}>确认登录</button>
    </div>`
    : nothing,
)
