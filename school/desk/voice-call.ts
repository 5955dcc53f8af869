import { html, nothing } from 'lit-html'
import { closeStream } from '../../app/media/kit/close-stream'
import { openMicrophone } from '../../app/media/kit/microphone'
import { createPeer, type Peer } from '../../app/media/kit/peer'
import { icon } from '../../app/page-kit/icons'
import { addRequest, addTab, change, desk, picker, school } from './kit'
import type { DeskClass } from './state'

// The teacher's phone. The desk that rang or answered talks; any other one only sees that somebody does.

const ANYBODY = '任何同学'

interface Talk {
  classId: number
  callId: string
  peer: Peer
  microphone?: MediaStream
  /** How many of the classroom's signals were taken. */
  taken: number
  state: string
}

const speaker = new Audio()
let talk: Talk | undefined
/** This desk has rung the class, or answered it. */
let talksHere = false
let student = ANYBODY

addTab({
  group: '消息',
  title: '打电话',
  view: ({ id, name, online, seats, voiceCall }) => html`
    <p class="faint">电话会在${name}的大屏幕上响铃，同学按“接听”后开始通话。</p>
    <div class="row">
      ${picker('请谁接听', student, [ANYBODY, ...seats.map((seat) => seat.name)], (chosen) => {
        student = chosen
      })}
      <button class="button" ?disabled=${!online || !!voiceCall} @click=${() => {
        talksHere = true
        return school.voiceCall.ring(student === ANYBODY ? '' : student, id)
      }}>${icon('call')}呼叫教室</button>
    </div>`,
})

addRequest((own) => {
  const { id, name, voiceCall: call } = own
  keepUp(own)
  if (!call) return nothing
  const comesIn = call.by === 'class' && call.state === 'ringing'
  const words = comesIn ? `${name}来电，找${call.teacher}老师` : call.state === 'ringing' ? `正在呼叫${name}…` : `正在和${name}通话`
  const answer = () => {
    talksHere = true
    return school.voiceCall.answer(id)
  }
  return html`<div class="card request">
    <span class="sign">${icon('call')}</span>
    <div class="grow"><b>${words}</b><p>${[call.student, talk?.state].filter(Boolean).join(' · ')}</p></div>
    <button class="button soft danger" @click=${() => school.voiceCall.hangUp(id, comesIn ? 'rejected' : 'hangup')}>${comesIn ? '拒接' : '挂断'}</button>
    ${comesIn ? html`<button class="button" @click=${answer}>接听</button>` : nothing}
  </div>`
})

/** Begins, follows and ends the talk as the school has it. */
function keepUp({ id, voiceCall: call }: DeskClass) {
  if (talk?.classId === id && talk.callId !== call?.callId) hangUp()
  if (call?.state !== 'connected' || !talksHere) return
  talk ??= begin(id, call.callId)
  if (talk.callId !== call.callId) return
  const { peer } = talk
  for (const { signalType, sdp, candidate } of call.signals.slice(talk.taken)) {
    talk.taken += 1
    void (signalType === 'answer' ? peer.takeAnswer({ sdp }) : peer.takeCandidate(candidate))
  }
}

function begin(classId: number, callId: string): Talk {
  const begun: Talk = {
    classId,
    callId,
    taken: 0,
    state: '正在接通',
    peer: createPeer({
      sendCandidate: (candidate) => void school.voiceCall.signal({ signalType: 'candidate', candidate }, classId),
      changed: (state) => {
        begun.state = state === 'connected' ? '通话中' : '正在接通'
        desk.draw()
      },
    }),
  }
  void offer(begun, classId).catch(
    change(() => {
      begun.state = '麦克风不可用'
    }),
  )
  return begun
}

async function offer(begun: Talk, classId: number) {
  const microphone = await openMicrophone()
  begun.microphone = microphone
  const offer = await begun.peer.offer({}, (connection) => {
    for (const track of microphone.getTracks()) connection.addTrack(track, microphone)
    connection.ontrack = ({ streams: [stream] }) => {
      speaker.srcObject = stream ?? null
      void speaker.play()
    }
  })
  if (offer) await school.voiceCall.signal({ signalType: 'offer', sdp: offer.sdp }, classId)
}

function hangUp() {
  talk?.peer.close()
  closeStream(talk?.microphone)
  speaker.srcObject = null
  talk = undefined
  talksHere = false
}
