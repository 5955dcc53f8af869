/*
 * Draws the running exam, its row of buttons and a camera panel that can be dragged. The page
 * calls view for every draw and renders the template it returns, while dragging and resizing write
 * to the panel directly between draws. Both use the remembered place, so a draw does not undo a
 * move. The listeners on document and window are added at creation and not removed here, so one
 * big screen should serve the whole page.
 */
import { html, nothing } from 'lit-html'
import { type Camera, cameraPicture } from '../../../media/kit/camera'
import { icon } from '../../../page-kit/icons'
import { EXTENSION_MINUTES } from '../../shared/exam-display-model'
import { isActive } from './exam-camera'
import { followPointer, type Place, placeWithin } from './floating-camera'
import { type ScreenView, screenView } from './screen-view'

interface BigScreenNeeds {
  camera: Camera
  back(): void
  toggleFullScreen(): void
  extend(): void
  end(): void
}

const CONTROLS_MS = 3500
/** How near to the lower edge a pointer brings up the buttons, in pixels. */
const CONTROLS_REACH = 90

/** Widths of the camera's panel, as parts of the screen's: a larger screen is looked at from farther away. */
const [SMALL, LARGE] = [0.22, 0.41]

/** The exam over the whole screen, with buttons that come when somebody touches it, and the camera's picture. */
export function createBigScreen({ camera, back, toggleFullScreen, extend, end }: BigScreenNeeds) {
  // Undefined until the panel is first dragged or resized; until then it gets no inline style. It
  // outlives the panel, so a camera that is opened again appears where it was left.
  let place: Place | undefined
  let isLarge = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function showControls(): void {
    // Without this, the timer of an earlier touch would hide the buttons too soon.
    clearTimeout(timer)
    document.body.classList.add('controls-shown')
    timer = setTimeout(() => document.body.classList.remove('controls-shown'), CONTROLS_MS)
  }
  document.addEventListener('pointerdown', showControls)
  document.addEventListener('keydown', showControls)
  document.addEventListener('pointermove', ({ clientY, target }) => {
    // In a window 1080 high this begins below 990. The second test keeps the buttons up while the
    // pointer is on them, even where they reach higher.
    if (clientY > innerHeight - CONTROLS_REACH || (target as Element).closest('.controls')) showControls()
  })
  // A smaller window could leave the panel outside, so its remembered place is fitted again.
  window.addEventListener('resize', () => place && moveTo(place))

  const panel = () => document.querySelector<HTMLElement>('.camera-panel')
  // Needs a panel on the page; both callers are handlers inside it.
  const boxOfPanel = (): Place => {
    const { left, top, width } = (panel() as HTMLElement).getBoundingClientRect()
    return { left, top, width }
  }

  function moveTo(wanted: Place): void {
    const shown = panel()
    const picture = shown?.querySelector('.picture')
    if (!shown || !picture) return
    // The last argument is the height of all that surrounds the picture, which does not follow
    // from the panel's width.
    place = placeWithin({ width: innerWidth, height: innerHeight }, wanted, shown.offsetHeight - picture.clientHeight)
    // The panel follows a finger, so it moves at once and not with the next tick of the clock.
    shown.classList.add('floating')
    shown.style.cssText = styleOf(place)
  }

  function resize(): void {
    isLarge = !isLarge
    // The new width must come after the spread to replace the measured one. In a window 1920 wide
    // it changes between 422.4 and 787.2, before placeWithin fits it.
    moveTo({ ...boxOfPanel(), width: innerWidth * (isLarge ? LARGE : SMALL) })
    showControls()
  }

  const cameraPanel = () => {
    const state = camera.state()
    if (state.phase === 'error') return html`<p class="camera-error" role="alert">${icon('warning')}${state.message}</p>`
    // A camera that is still opening has its panel already; one that is off has none.
    if (!isActive(state)) return nothing
    return html`
      <section class=${place ? 'camera-panel floating' : 'camera-panel'} style=${place ? styleOf(place) : ''} aria-label="摄像头">
        <header title="按住拖动摄像头" @pointerdown=${(event: PointerEvent) => followPointer(event, boxOfPanel(), moveTo)}>
          <b>摄像头</b><button @click=${resize}>${isLarge ? '缩小' : '放大'}</button>
          <button aria-label="关闭摄像头" @click=${() => camera.stop()}>${icon('close')}</button>
        </header>
        <div class="picture">${cameraPicture(state, camera.stop)}</div>
        <p class="one-line">${state.message || '本机摄像头'}</p>
      </section>`
  }

  return {
    showControls,
    view(view: ScreenView, feedback: string) {
      // After the end, the buttons for camera, extension and ending are disabled; going back and
      // full screen still work.
      const hasEnded = view.state.status === 'ended'
      const isFilmed = isActive(camera.state())
      return html`
        ${screenView({ ...view, camera: cameraPanel() })}
        <div class="controls">
          ${view.isPreview ? html`<span class="pill warn">预览 · 未启动正式考试</span>` : nothing}
          ${feedback ? html`<span class="feedback" role="alert">${feedback}</span>` : nothing}
          <button class="button soft" @click=${back}>${icon('back')}返回设置</button>
          <button class="button soft" @click=${toggleFullScreen}>${icon('fullscreen')}切换全屏</button>
          <button class="button soft" aria-pressed=${isFilmed} ?disabled=${hasEnded} @click=${camera.toggle}>
            ${icon('camera')}${isFilmed ? '关闭摄像头' : '开启摄像头'}</button>
          ${
            view.isPreview
              ? nothing
              : html`<button class="button soft" ?disabled=${hasEnded} @click=${extend}>${icon('plus')}延时${EXTENSION_MINUTES}分钟</button>
                <button class="button soft danger" ?disabled=${hasEnded} @click=${end}>${icon('stop')}结束考试</button>`
          }
        </div>`
    },
  }
}

/**
 * Serves the direct write and the template alike, so both give the panel the same style.
 */
const styleOf = ({ left, top, width }: Place) => `left: ${left}px; top: ${top}px; width: ${width}px`
