import { html } from 'lit-html'
import { addTab, school } from './kit'

const NAMES = { primary8: '8号服务器', standby9: '9号备用服务器', standbyTencent: '备用服务器' }

addTab({
  group: '教室电脑',
  title: '服务器',
  view: ({ service: hosts }) =>
    hosts.length > 1
      ? html`
          <p class="faint">关掉正在服务的一台，教室几秒后换到下一台。备用服务器只有登录和基础广播。</p>
          <ul class="rows">
            ${hosts.map(
              ({ id, isUp, serves }) => html`<li>
                <div class="grow"><b>${NAMES[id]}</b><p>${serves ? '正在服务' : isUp ? '备用' : '已关闭'}</p></div>
                <button class="button ${isUp ? 'soft danger' : ''}" @click=${() => school.service.switchHost(id, !isUp)}>
                  ${isUp ? '关掉' : '打开'}
                </button>
              </li>`,
            )}
          </ul>`
      : html`<p class="faint">这所学校只有一台服务器。用 npm start -- --standbys 启动，就有三台。</p>`,
})
