/*
 * Runs the editor in which somebody marks known seats, or the corners of the seating area, in a
 * still picture of the room. Opening it reads the seating and takes one picture; from then on
 * everything shown is drawn from a single editing object, which each press or choice replaces.
 * Marks are kept as fractions of the picture's width and height, so they do not depend on how
 * large it is shown. Saving turns the draft into a calibration and closes the editor only if the
 * seating accepts it.
 */
import { html, nothing, render, svg } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { beginDraft, type CalibrationDraft, calibrationOf, helpOf, isEnough, knownSeats, mark } from '../../shared/calibration-draft'
import type { PictureSource } from './picture-source'
import { dataUrlOf } from './pictures'
import type { Seating } from './seating'

interface Editing {
  draft: CalibrationDraft
  /** The room when the editor was opened, as a data URL. */
  picture: string
  /**
   * Size of the picture in its own pixels, which is also the coordinate system of the drawing.
   */
  width: number
  height: number
  /** The chosen seat: `row-col`. */
  seat: string
  cameraMirrored: boolean
}

export interface CalibrationEditorNeeds {
  panel: HTMLElement
  source: PictureSource
  seating: Seating
  say: (text: string) => void
  /** Called when the editor opens in the place of the class, and when it closes again. */
  opened: (isOpen: boolean) => void
}

/** Shows the program where the seats are: somebody presses known pupils in a picture of the room. */
export function createCalibrationEditor({ panel, source, seating, say, opened }: CalibrationEditorNeeds) {
  // Undefined while the editor is closed. The handlers check this, and draw then empties the
  // panel.
  let editing: Editing | undefined

  async function open(): Promise<void> {
    const seats = await seating.read(true)
    if (!seats) return say('请先加载有效座位表，再进行摄像头座位标定。')
    const frame = await source.usableFrame(8000)
    if (!frame) return say('摄像头画面尚未就绪，无法进行座位标定。')
    const { width, height } = frame
    // Assigned only once the picture has been converted, so the editor never shows half of its
    // state. A layout that says nothing about mirroring counts as mirrored; only an explicit false
    // turns it off.
    editing = {
      draft: beginDraft(seats.cameraCalibration),
      picture: await dataUrlOf(frame.picture),
      width,
      height,
      seat: '',
      cameraMirrored: seats.layout.cameraMirrored !== false,
    }
    opened(true)
    draw()
  }

  function close() {
    editing = undefined
    opened(false)
    draw()
  }

  // Puts a new object in place of the old one and draws again. Once the editor is closed there is
  // nothing to change.
  function change(next: Partial<Editing>) {
    if (editing) editing = { ...editing, ...next }
    draw()
  }

  function press({ currentTarget, clientX, clientY }: MouseEvent) {
    if (!editing) return
    // The rectangle is that of the drawing as it appears on screen. If it starts at 100 and is 800
    // wide, a press at 300 gives x = 0.25, whatever the picture's real width.
    const { left, top, width, height } = (currentTarget as Element).getBoundingClientRect()
    // The seat 3-5 gives row 3 and col 5. With no seat chosen, the empty text becomes row 0, which
    // is refused for anchors but does not matter for corners.
    const [row = 0, col = 0] = editing.seat.split('-').map(Number)
    if (editing.draft.mode === 'anchors' && !row) return say('请先从座位下拉框选择一个已知座位。')
    change({ draft: mark(editing.draft, { x: (clientX - left) / width, y: (clientY - top) / height }, { row, col }) })
  }

  async function save() {
    // Takes the seating as it is at the moment of saving, not as it was when the editor opened.
    const seats = seating.current()
    if (!editing || !seats) return
    const { draft, cameraMirrored } = editing
    // If saving does not succeed, the editor stays open with all its marks, so that it can be
    // tried again.
    if (await seating.save(calibrationOf(draft, { layout: seats.layout, inForce: seats.cameraCalibration, cameraMirrored }))) close()
  }

  function draw() {
    render(editing ? view(editing) : nothing, panel)
  }

  function view({ draft, picture, width, height, seat, cameraMirrored }: Editing) {
    // Keys have the same row-col form as the options of the list, where seats already marked are
    // pointed out.
    const marked = new Set(draft.anchors.map(({ row, col }) => `${row}-${col}`))
    // Changing the mode keeps the marks of the other one, so somebody can go back and forth.
    const chooseMode = (mode: CalibrationDraft['mode']) => () => change({ draft: { ...draft, mode } })
    return html`
      <p role="status">${helpOf(draft)}</p>
      <div class="tools">
        <div class="tabs" role="group" aria-label="标定方式">
          <button type="button" aria-pressed=${draft.mode === 'anchors'} @click=${chooseMode('anchors')}>标定座位锚点</button>
          <button type="button" aria-pressed=${draft.mode === 'corners'} @click=${chooseMode('corners')}>标定座位边界</button>
        </div>
        <select class="input" aria-label="选择已知座位" ?disabled=${draft.mode !== 'anchors'}
          @change=${({ target }: Event) => change({ seat: (target as HTMLSelectElement).value })}>
          <option value="">选择已知座位</option>
          ${knownSeats(seating.current()).map(({ row, col, name }) => {
            const key = `${row}-${col}`
            return html`<option value=${key} .selected=${live(key === seat)}>${key}${name && ` · ${name}`}${marked.has(key) ? '（已标）' : ''}</option>`
          })}
        </select>
        <label class="check"><input type="checkbox" .checked=${live(cameraMirrored)}
          @change=${({ target }: Event) => change({ cameraMirrored: (target as HTMLInputElement).checked })}> 照片左右与座位表相反</label>
      </div>
      <div class="room">
        <svg viewBox="0 0 ${width} ${height}" style="aspect-ratio: ${width} / ${height}" @click=${press}>
          <image href=${picture} width=${width} height=${height}></image>
          ${marks(draft, width, height)}
        </svg>
      </div>
      <footer>
        <span class="numbers">已标 ${draft.anchors.length} 个锚点</span>
        <button type="button" class="button quiet" @click=${close}>取消</button>
        <button type="button" class="button" ?disabled=${!isEnough(draft)} @click=${save}>保存标定</button>
      </footer>`
  }

  return { open }
}

/** Corners in amber with the line that joins them, seats in green. */
function marks({ points, anchors }: CalibrationDraft, width: number, height: number) {
  // From fractions to the coordinates of the drawing: x 0.5 and y 0.5 in a picture of 1920 by 1080
  // become 960 and 540.
  const place = ({ x, y }: { x: number; y: number }) => [x * width, y * height] as const
  // Joining a pair without a separator of its own puts a comma in between, which gives the form
  // that SVG expects, such as 960,540 1200,540. The outline closes only once there are four
  // corners.
  const outline = points.map((point) => place(point).join()).join(' ')
  // Needs the svg tag instead of html, as the parts would otherwise be created as HTML elements
  // and not be drawn. Sizes grow with the picture, because a large one is shrunk on screen: at a
  // width of 1920 the text is about 43 units high, and never less than 16.
  return svg`
    <g style="font-size: ${Math.max(16, width / 45)}px">
      ${points.length === 4 ? svg`<polygon points=${outline}></polygon>` : svg`<polyline points=${outline}></polyline>`}
      ${points.map((point, index) => {
        const [x, y] = place(point)
        return svg`<circle class="corner" cx=${x} cy=${y} r=${Math.max(10, width / 70)}></circle>
          <text class="number" x=${x} y=${y}>${index + 1}</text>`
      })}
      ${anchors.map((anchor) => {
        const [x, y] = place(anchor)
        const radius = Math.max(7, width / 95)
        return svg`<circle class="anchor" cx=${x} cy=${y} r=${radius}></circle>
          <text x=${x + radius * 1.4} y=${y - radius}>${anchor.row}-${anchor.col}</text>`
      })}
    </g>`
}
