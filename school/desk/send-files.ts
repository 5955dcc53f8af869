import { html, nothing } from 'lit-html'
import { list, number, text } from '../../app/desktop/shared/read'
import { createPeer } from '../../app/media/kit/peer'
import { MAX_CHUNK_BYTES, MAX_FILES } from '../../app/media/shared/file-transfer'
import { icon } from '../../app/page-kit/icons'
import { addTab, change, choices, desk, hearClassrooms, school } from './kit'
import type { DeskClass } from './state'

// The teacher sends files straight to the classroom's PC.

/** How many bytes may wait in this browser, and how many the classroom may still have to write. */
const MOST_BUFFERED = 4 * 2 ** 20
const MOST_AHEAD = 32 * 2 ** 20

const AFTERWARDS = { none: '只保存', open: '打开', reveal: '显示所在文件夹' }
const CONFLICTS = { unique: '都保留', overwrite: '替换', skip: '跳过' }

interface Transfer {
  classId: number
  transferId: string
  files: File[]
  state: 'hashing' | 'sending' | 'done' | 'failed'
  progress: number
  message: string
  /** Names of the files that the classroom has saved, as it says. */
  saved: string[]
  received: number
  hear(frame: Record<string, unknown>): void
  cancel(): void
}

let chosen: File[] = []
let subject = ''
let afterReceive: keyof typeof AFTERWARDS = 'none'
let conflictPolicy: keyof typeof CONFLICTS = 'unique'
const transfers: Transfer[] = []

addTab({ group: '消息', title: '传文件', view: draw })

hearClassrooms((frame) => {
  const transfer = transfers.find(({ transferId }) => transferId === frame.transferId)
  if (transfer) transfer.hear(frame)
})

async function sha256(file: File): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', await file.arrayBuffer())
  return [...new Uint8Array(digest)].map((byte) => byte.toString(16).padStart(2, '0')).join('')
}

async function send(classId: number, files: File[]): Promise<void> {
  const transferId = crypto.randomUUID()
  const say = (type: string, more: object = {}) => school.teacherLink.say({ type: `file.transfer.${type}`, transferId, ...more }, classId)
  const peer = createPeer({ sendCandidate: (candidate) => void say('ice', { candidate }) })
  const total = files.reduce((sum, { size }) => sum + size, 0)
  const end = (state: 'done' | 'failed', message: string) => {
    if (transfer.state === 'done' || transfer.state === 'failed') return
    Object.assign(transfer, { state, message })
    peer.close()
    desk.draw()
  }
  const transfer: Transfer = {
    ...{ classId, transferId, files, state: 'hashing', progress: 0, message: '正在准备…', saved: [], received: 0 },
    cancel: () => void say('cancel', { reason: '老师取消了传输' }),
    hear({ type, answer, candidate, progress, receivedBytes, message, files: results }) {
      const step = text(type).replace('file.transfer.', '')
      if (step === 'answer') void peer.takeAnswer(answer)
      else if (step === 'ice') void peer.takeCandidate(candidate)
      else if (step === 'accepted') Object.assign(transfer, { state: 'sending', message: text(message) })
      else if (step === 'progress') {
        Object.assign(transfer, { progress: number(progress), received: number(receivedBytes), message: text(message) })
      } else if (step === 'completed') {
        transfer.progress = 100
        transfer.saved = list(results).map((file) => {
          const { name, status } = file as { name: string; status: string }
          return status === 'skipped' ? `${name}（已有，跳过）` : name
        })
        end('done', text(message))
      } else end('failed', text(message))
    },
  }
  transfers.unshift(transfer)
  desk.draw()

  const manifest: { fileId: string; name: string; size: number; sha256: string }[] = []
  for (const file of files) {
    manifest.push({ fileId: crypto.randomUUID(), name: file.name, size: file.size, sha256: await sha256(file) })
  }
  const offer = await peer.offer({}, (connection) => {
    const channel = connection.createDataChannel('files')
    channel.bufferedAmountLowThreshold = MOST_BUFFERED / 2
    channel.onopen = () => pour(channel).catch((error) => end('failed', (error as Error).message))
    // The classroom's word that it has everything may come a moment later.
    channel.onclose = () => setTimeout(end, 3000, 'failed', '教室电脑断开了')
  })
  if (offer) await say('offer', { manifest, options: { subject, afterReceive, conflictPolicy }, offer })

  async function pour(channel: RTCDataChannel) {
    const tell = (kind: string, more: object = {}) => channel.send(JSON.stringify({ kind, ...more }))
    // The classroom tells its progress in steps of two percent only, so in a large transfer the browser has to be further ahead.
    const ahead = Math.max(MOST_AHEAD, total * 0.05)
    let sent = 0
    tell('batch-start', { transferId })
    for (const [index, file] of files.entries()) {
      const { fileId, name } = manifest[index] as (typeof manifest)[number]
      tell('file-start', { fileId, name })
      for (let start = 0; start < file.size; start += MAX_CHUNK_BYTES) {
        const piece = await file.slice(start, start + MAX_CHUNK_BYTES).arrayBuffer()
        while (channel.bufferedAmount > MOST_BUFFERED || sent - transfer.received > ahead) {
          await new Promise((resolve) => setTimeout(resolve, 5))
          if (channel.readyState !== 'open') return
        }
        channel.send(piece)
        sent += piece.byteLength
      }
      tell('file-end', { fileId })
    }
    tell('batch-end')
  }
}

function draw({ id, name, online }: DeskClass) {
  const pick = ({ target }: Event) => {
    chosen = [...((target as HTMLInputElement).files ?? [])]
    desk.draw()
  }
  const submit = (event: Event) => {
    event.preventDefault()
    void send(id, chosen)
    chosen = []
    ;(event.target as HTMLFormElement).reset()
    desk.draw()
  }
  return html`
    <form @submit=${submit}>
      <label class="file-drop">
        ${icon('upload')}
        <b>${chosen.length ? chosen.map((file) => file.name).join('、') : '选择要发到教室电脑的文件'}</b>
        <span class="faint">一次最多 ${MAX_FILES} 个，每个不超过 500 MB</span>
        <input type="file" multiple aria-label="文件" @change=${pick} />
      </label>
      <input class="input" aria-label="学科" placeholder="学科文件夹，例如：数学" .value=${subject} @input=${(event: InputEvent) => {
        subject = (event.target as HTMLInputElement).value
      }} />
      <div class="options">
        <div class="field"><span>收到以后</span><div class="tabs">${choices(AFTERWARDS, afterReceive, (value) => {
          afterReceive = value
        })}</div></div>
        <div class="field"><span>同名文件</span><div class="tabs">${choices(CONFLICTS, conflictPolicy, (value) => {
          conflictPolicy = value
        })}</div></div>
      </div>
      <button class="button wide" ?disabled=${!chosen.length || !online}>${icon('send')}发送到${name}</button>
    </form>
    <ul class="rows">${transfers.filter(({ classId }) => classId === id).map(drawTransfer)}</ul>`
}

const drawTransfer = ({ files, state, progress, message, saved, cancel }: Transfer) => html`
  <li class="transfer">
    ${icon(state === 'done' ? 'check' : state === 'failed' ? 'warning' : 'paper')}
    <div class="grow">
      <b>${(saved.length ? saved : files.map((file) => file.name)).join('、')}</b>
      <p class=${state === 'failed' ? 'danger' : ''}>${message}</p>
      ${state === 'done' || state === 'failed' ? nothing : html`<div class="progress"><i style="width: ${progress}%"></i></div>`}
    </div>
    ${state === 'done' || state === 'failed' ? nothing : html`<button class="button quiet" @click=${change(cancel)}>取消</button>`}
  </li>`
