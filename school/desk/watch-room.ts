import { html, nothing } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { fields, text } from '../../app/desktop/shared/read'
import { createPeer, type Peer } from '../../app/media/kit/peer'
import { CAMERA_VIDEO_QUALITY_PRESETS } from '../../app/media/shared/camera-quality'
import { icon } from '../../app/page-kit/icons'
import type { Frame } from '../gateway'
import { addTab, change, choices, desk, hearClassrooms, school } from './kit'
import type { DeskClass } from './state'

// The teacher looks into the room, or at its screen.

interface View {
  classId: number
  viewerId: string
  peer: Peer
  stream?: MediaStream
  askedAt: number
  /** From asking to the first picture. */
  waitedMs?: number
  trouble: string
}

const QUALITIES = Object.fromEntries(CAMERA_VIDEO_QUALITY_PRESETS.map(({ key, label }) => [key, label]))

let view: View | undefined
/** The view that was open when the teacher closed the camera. A view that was opened since then stays. */
let closing: View | undefined
let quality = 'high'
let mode = ''
let recording = false
/** Where the classroom's PC keeps the last recording, and what became of it. */
let [recordingFile, recorded] = ['', '']
let devices = 0
/** A view is to open as soon as the classroom sends its screen. Opened earlier, it would switch the camera on. */
let watchesScreen = false
/** What the classroom said to the last command. */
let said = ''

addTab({ group: '教室电脑', title: '看教室', view: draw })

const command = (cameraAction: string, classId: number, more: object = {}) =>
  school.broadcasts.command('camera-control', { cameraAction, requestId: crypto.randomUUID(), videoQuality: quality, ...more }, { classId })

async function watch(classId: number): Promise<void> {
  leave()
  const viewerId = crypto.randomUUID()
  const say = (frame: object) => school.teacherLink.say({ type: 'camera.signal', viewerId, ...frame }, classId)
  const peer = createPeer({ sendCandidate: (candidate) => void say({ signal: 'ice-candidate', candidate }) })
  const own: View = { classId, viewerId, peer, askedAt: performance.now(), trouble: '' }
  view = own
  desk.draw()
  const offer = await peer.offer({}, (connection) => {
    for (const kind of ['video', 'audio']) connection.addTransceiver(kind, { direction: 'recvonly' })
    const stream = new MediaStream()
    connection.ontrack = ({ track }) => {
      stream.addTrack(track)
      own.stream = stream
      desk.draw()
    }
  })
  if (offer) await say({ signal: 'offer', offer })
  void command('status', classId)
}

function leave(): void {
  watchesScreen = false
  if (!view) return
  void school.teacherLink.say({ type: 'camera.signal', signal: 'viewer-left', viewerId: view.viewerId }, view.classId)
  view.peer.close()
  view = undefined
}
addEventListener('pagehide', leave)

hearClassrooms((frame, classId) => {
  if (frame.type === 'camera-control-response') {
    hearAnswer(frame)
    if (frame.action === 'desktop' && watchesScreen && frame.success) void watch(classId)
    return
  }
  if (frame.type !== 'camera.signal' || !view || frame.viewerId !== view.viewerId || classId !== view.classId) return
  if (frame.signal === 'answer') void view.peer.takeAnswer(frame.answer)
  if (frame.signal === 'ice-candidate') void view.peer.takeCandidate(frame.candidate)
  if (frame.signal === 'camera-error') view.trouble = text(frame.message)
})

function hearAnswer(frame: Frame): void {
  said = text(frame.message)
  if (typeof frame.recording === 'boolean') recording = frame.recording
  if (frame.action === 'start-local-recording' && frame.success) [recordingFile, recorded] = [text(frame.filePath), '']
  if (frame.action === 'stop-local-recording' && frame.success) {
    const [bytes, ms] = [Number(frame.fileSize), Number(frame.durationMs)]
    recorded = `录像已保存在教室电脑上：${Math.round(ms / 1000)} 秒，${(bytes / 1e6).toFixed(1)} MB，${frame.filePath}`
  }
  if (frame.action === 'stop' && frame.success) {
    // The last picture would stand there as if it were live.
    if (view === closing) leave()
    if (recording) recorded = `录像随摄像头一起结束，保存在教室电脑上：${recordingFile}`
    recording = false
    said = '摄像头已关闭。'
  }
  if (frame.mode) mode = text(frame.mode)
  if (Array.isArray(frame.devices)) devices = frame.devices.length
  if (frame.selectedDeviceLabel) said ||= `${devices > 1 ? `共 ${devices} 个摄像头，` : ''}正在使用「${text(frame.selectedDeviceLabel)}」`
  if (fields(frame.quality).key) quality = text(fields(frame.quality).key)
}

function draw({ id, name, online }: DeskClass) {
  const own = view?.classId === id ? view : undefined
  const play = (element?: Element) => {
    if (!(element instanceof HTMLVideoElement) || !own?.stream || element.srcObject === own.stream) return
    element.srcObject = own.stream
    element.onplaying = () => {
      own.waitedMs ??= performance.now() - own.askedAt
      desk.draw()
    }
  }
  return html`
    <div class="room-view">
      ${
        own
          ? html`<video autoplay playsinline muted aria-label="教室画面" ${ref(play)}></video>`
          : html`<div class="empty">${icon('camera')}<b>看看${name}</b>打开教室的摄像头或屏幕，一分钟没有人看就自动关闭。</div>`
      }
      ${own?.trouble ? html`<p class="notice danger" role="alert">${icon('warning')}${own.trouble}</p>` : nothing}
    </div>
    <div class="row">
      ${
        own
          ? html`<button class="button quiet" @click=${change(leave)}>停止观看</button>`
          : html`<button class="button" ?disabled=${!online} @click=${() => watch(id)}>${icon('eye')}看教室</button>`
      }
      ${
        own && mode === 'desktop'
          ? html`<button class="button soft" @click=${() => command('start', id)}>${icon('camera')}换成摄像头</button>`
          : html`<button class="button soft" ?disabled=${!online} @click=${() => {
              watchesScreen = !own
              return command('desktop', id)
            }}>${icon('monitor')}看屏幕</button>`
      }
      <button class="button soft" ?disabled=${!own} @click=${() => command('switch', id)}>${icon('refresh')}换摄像头</button>
      ${
        recording
          ? html`<button class="button soft danger" @click=${() => command('stop-local-recording', id)}>${icon('stop')}停止录像</button>`
          : html`<button class="button soft" ?disabled=${!online} @click=${() => command('start-local-recording', id)}>${icon('video')}录像</button>`
      }
      <button class="button quiet" ?disabled=${!online} @click=${() => {
        closing = view
        return command('stop', id)
      }}>关闭摄像头</button>
    </div>
    <div class="row">
      <div class="tabs" role="group" aria-label="清晰度">${choices(QUALITIES, quality, (chosen) => {
        quality = String(chosen)
        void command('set-quality', id)
      })}</div>
      <span class="faint" role="status">${recording ? '正在录像。' : ''}${said}</span>
      ${own?.waitedMs ? html`<span class="faint">首帧 ${Math.round(own.waitedMs)} 毫秒</span>` : nothing}
    </div>
    ${recorded ? html`<p class="recorded">${recorded}</p>` : nothing}`
}
