import { html, nothing } from 'lit-html'
import { icon } from '../../app/page-kit/icons'
import { type KindName, kinds, messagesOf, newDraft } from './broadcast-kinds'
import { addTab, change, choices, clock, school } from './kit'
import type { DeskClass } from './state'

type SentMessage = DeskClass['broadcasts'][number]

const PLACES = { banner: '横幅', popup: '弹窗', fullscreen: '全屏' }
const DURATIONS = { 30: '30 秒', 120: '2 分钟', 300: '5 分钟' }

let kind: KindName = 'text'
let draft = newDraft(kind)

addTab({ group: '消息', title: '发消息', view: compose })

function compose({ id, name, online }: DeskClass) {
  const { hint, files, several, wholeScreen, isSpoken, title } = kinds[kind]
  const pickFile = (fileName: string) => {
    const others = draft.files.filter((other) => other !== fileName)
    if (!several) draft.files = [fileName]
    else draft.files = others.length === draft.files.length ? [...others, fileName] : others
  }
  const send = (event: Event) => {
    event.preventDefault()
    for (const message of messagesOf(kind, draft)) school.broadcasts.send({ ...message, classId: id })
  }
  return html`
    <form @submit=${send}>
      <div class="kinds" role="group" aria-label="消息类型">
        ${Object.entries(kinds).map(
          ([key, { label, icon: shape }]) => html`
            <button
              type="button"
              aria-pressed=${key === kind}
              @click=${change(() => {
                kind = key as KindName
                draft = newDraft(kind)
              })}
            >
              ${icon(shape)}${label}
            </button>
          `,
        )}
      </div>
      ${
        files
          ? html`<div class="files">
            ${files.map(
              ({ fileName, mediaUrl, fileType }) => html`
                <button type="button" aria-pressed=${draft.files.includes(fileName)} @click=${change(() => pickFile(fileName))}>
                  ${fileType.startsWith('image') ? html`<img src=${mediaUrl} alt="" />` : icon(fileType.startsWith('audio') ? 'speaker' : 'paper')}
                  <span class="one-line">${fileName}</span>
                </button>
              `,
            )}
          </div>`
          : nothing
      }
      ${
        title === undefined
          ? nothing
          : html`<input class="input" aria-label="标题" placeholder="标题" .value=${draft.title} @input=${(event: InputEvent) => {
              draft.title = (event.target as HTMLInputElement).value
            }} />`
      }
      <textarea
        class="input"
        rows=${files ? 2 : 4}
        aria-label=${hint}
        placeholder=${hint}
        ?required=${!files}
        .value=${draft.content}
        @input=${(event: InputEvent) => {
          draft.content = (event.target as HTMLTextAreaElement).value
        }}
      ></textarea>
      <div class="options">
        ${
          wholeScreen
            ? nothing
            : html`<div class="field"><span>显示方式</span><div class="tabs">${choices(
                PLACES,
                draft.displayMode as keyof typeof PLACES,
                (chosen) => {
                  draft.displayMode = chosen
                },
              )}</div></div>`
        }
        <div class="field"><span>显示时长</span><div class="tabs">${choices(
          DURATIONS,
          draft.popupDuration as keyof typeof DURATIONS,
          (chosen) => {
            draft.popupDuration = Number(chosen)
          },
        )}</div></div>
        <div class="switches">${isSpoken ? toggle('enableTTS', '朗读') : nothing} ${wholeScreen ? nothing : toggle('needsConfirmation', '请班级反馈')}</div>
      </div>
      <button class="button wide" ?disabled=${!!files && !draft.files.length}>${icon('send')}发送到${name}</button>
      ${online ? nothing : html`<p class="faint">教室还没有连接，消息会在它连接后送达，一小时内有效。</p>`}
    </form>
  `
}

const toggle = (name: 'enableTTS' | 'needsConfirmation', label: string) => html`
  <label class="check switch">
    <input
      type="checkbox"
      .checked=${draft[name]}
      @change=${change(() => {
        draft[name] = !draft[name]
      })}
    />
    <span>${label}</span>
  </label>
`

/** What was sent, and what came of it. */
export const feed = (sent: SentMessage[]) =>
  sent.length
    ? html`<ol class="feed scroll">${sent.map(entry)}</ol>`
    : html`<div class="empty">${icon('send')}<b>还没有发送消息</b>发出后，这里会显示教室是否收到、同学们怎么回答。</div>`

function entry({ at, kind, title, content, isCommand, asksAnswer, outcome, answers }: SentMessage) {
  const [tone, text] = !outcome
    ? ['faint', '等待教室']
    : outcome.status === 'received'
      ? ['', `${isCommand ? '已执行' : '已送达'} ${clock(outcome.at)}`]
      : ['danger', isCommand ? '没有执行' : '没有显示']
  return html`
    <li class="card">
      <div class="line">
        <span class="faint">${kind} · ${clock(at)}</span>
        <span class="grow"></span>
        ${asksAnswer && !answers.length ? html`<span class="pill warn">等待反馈</span>` : nothing}
        <span class="pill ${tone}">${text}</span>
      </div>
      ${title ? html`<b>${title}</b>` : nothing}
      ${content ? html`<p class="text">${content}</p>` : nothing}
      ${outcome?.errorMessage ? html`<p class="reason">${outcome.errorMessage}</p>` : nothing}
      ${answers.map((answer) => html`<p class="answer"><span>${answer.feedbackText}</span><time>${clock(answer.at)}</time></p>`)}
    </li>
  `
}
