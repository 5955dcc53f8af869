import { html } from 'lit-html'
import { icon } from '../../app/page-kit/icons'
import { MEDIA } from '../media-list'
import { addTab, school } from './kit'

addTab({
  group: '教室电脑',
  title: '桌面壁纸',
  view: ({ id }) => html`
    <p class="faint">图片成为 Windows 桌面的背景，班级信息显示在它上面。教室会说明结果；不是图片的文件会被拒绝。</p>
    <div class="files">
      ${[MEDIA.wallpaper, MEDIA.text].map(
        ({ fileName, fileType, mediaUrl }) => html`
          <button @click=${() => school.broadcasts.send({ classId: id, messageType: 'image', mediaUrl, fileName, setAsWallpaper: true })}>
            ${fileType.startsWith('image') ? html`<img src=${mediaUrl} alt="" />` : icon('paper')}
            <span class="one-line">${fileName}</span>
          </button>
        `,
      )}
    </div>
  `,
})
