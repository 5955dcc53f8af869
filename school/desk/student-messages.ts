import { html } from 'lit-html'
import { icon } from '../../app/page-kit/icons'
import { addTab, clock } from './kit'

addTab({
  group: '消息',
  title: '学生来信',
  view: ({ studentMessages }) =>
    studentMessages.length
      ? html`<ul class="rows">
          ${studentMessages.map(
            ({ at, content, voice }) => html`<li>
              ${icon(voice ? 'microphone' : 'message')}
              <div class="grow">${voice ? html`<audio controls preload="metadata" src=${voice.url}></audio>` : html`<b class="text">${content}</b>`}</div>
              <time>${clock(at)}</time>
            </li>`,
          )}
        </ul>`
      : html`<p class="empty">${icon('message')}<b>还没有学生来信</b></p>`,
})
