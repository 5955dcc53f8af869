import { Byte, Encoder } from '@nuintun/qrcode'
import { html, nothing } from 'lit-html'
import { addTab, school, seatPlan } from './kit'

/** Whose receipt code is on view. */
let shown = ''

addTab({
  group: '同学',
  title: '作业',
  view(own) {
    const { codes, sessions, missing } = own.homework
    const [session] = sessions
    const code = codes[shown]
    return html`
      <p class="faint">点一位同学，显示作业上的回执码：打印出来，或者直接用手机拍下，拿到教室的展台摄像头前。</p>
      ${
        code
          ? html`<figure class="receipt-code">
              ${drawCode(code)}
              <figcaption><b>${shown}</b><span>${code}</span></figcaption>
            </figure>`
          : nothing
      }
      ${seatPlan(
        own,
        (name, number) => {
          const isIn = session?.received.includes(name)
          return {
            note: isIn ? `${session?.subject}已收` : `${number} 号`,
            tone: isIn && name !== shown ? 'present' : '',
            pressed: name === shown,
          }
        },
        (name) => {
          shown = name === shown ? '' : name
        },
      )}
      <ul class="list">
        ${sessions.map(
          ({ subject, isOpen, received }) => html`<li>${subject}作业${isOpen ? '正在收' : '已结束'}：${received.length} 人</li>`,
        )}
        ${missing.map(
          ({ id, name, subject, date, operatorCode }) => html`<li>
            <span class="grow">${name}，${date} 的${subject}作业未交${operatorCode ? `，操作码 ${operatorCode}` : ''}</span>
            <button class="button soft" @click=${() => school.homework.takeIn(id, own.id)}>已补交</button>
          </li>`,
        )}
      </ul>
    `
  },
})

function drawCode(text: string) {
  const code = new Encoder({ level: 'M' }).encode(new Byte(text))
  const squares = [...Array(code.size ** 2).keys()]
    .map((at) => [at % code.size, Math.floor(at / code.size)] as const)
    .filter(([x, y]) => code.get(x, y))
    .map(([x, y]) => `M${x} ${y}h1v1h-1z`)
  return html`<svg viewBox="-4 -4 ${code.size + 8} ${code.size + 8}" role="img" aria-label="回执码"><path d=${squares.join('')} /></svg>`
}
