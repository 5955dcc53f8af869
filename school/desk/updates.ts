import { html } from 'lit-html'
import { addTab, school } from './kit'

const STATES = { started: '教室正在下载', completed: '教室已下载，或已是最新', failed: '教室没有接受' }

addTab({
  group: '教室电脑',
  title: '客户端更新',
  view: ({ id, updates: { program, pages, state } }) => html`
    <p class="faint">教室只安装带有开发者签名的更新。安装包只在 Windows 上下载；页面更新后，常驻窗口马上换新。</p>
    <ul class="rows">
      <li>
        <div class="grow"><b>安装包 ${program || '尚未发布'}</b><p>${state && STATES[state]}</p></div>
        <button class="button quiet" @click=${() => school.updates.release({ isForged: true }, id)}>发布伪造的</button>
        <button class="button" @click=${() => school.updates.release({}, id)}>发布新版本</button>
      </li>
      <li>
        <div class="grow"><b>页面 ${pages || '随安装包'}</b></div>
        <button class="button" @click=${() => school.updates.releasePages(id)}>发布新页面</button>
      </li>
    </ul>
  `,
})
