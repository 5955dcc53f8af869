import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { ref } from 'lit-html/directives/ref.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { normalizeBigText } from '../../../class-data/shared/big-text'
import { courseGridLayout } from '../../../class-data/shared/courses'
import { CUSTOM_MODULE_PRESETS, type CustomModuleItem } from '../../../class-data/shared/custom-layout'
import { type CanvasModuleId, CUSTOM_CANVAS_MODULES, MODULES, type ModuleId } from '../../../class-data/shared/desktop-modules'
import type { DynamicDesktopSettings } from '../../../class-data/shared/desktop-settings'
import { between } from '../../../desktop/shared/read'
import { chooseByKey } from '../../../page-kit/arrow-keys'
import { arrangeAnew, type Corner, type Guides, hasOverlap, itemsOf, moveItem, placeItem, resizeItem } from '../../shared/layout-edits'
import { apply, fit } from '../wallpaper-big-text'
import { placeOnCanvas, showLook } from '../wallpaper-look'
import { sizeSlider } from './inputs'
import { SAMPLES } from './layout-samples'
import { layoutOf, switches, type WallpaperForm } from './values'

interface Drag {
  id: CanvasModuleId
  pointer: number
  from: { x: number; y: number }
  canvas: { width: number; height: number }
  /** None of them: all of it moves. */
  corner?: Corner
  start: CustomModuleItem
  item: CustomModuleItem
  moves: boolean
}

/** The desktop is drawn at this width, and then as large as there is room. */
const ratio = between(screen.width / screen.height || 16 / 9, 0.65, 2.5)
const DESKTOP = { width: 1600, height: Math.round(1600 / ratio) }
/** Fingers tremble: less than this is a press. */
const SLACK = 5
const SAMPLE_TYPE = { largest: 20, least: 10 }
/** A lesson has one line here, where the wallpaper gives it almost two. */
const LINES = 1.8
const COURSE_TYPE = { largest: 24, least: 8 }

let selected: CanvasModuleId | undefined
let drag: Drag | undefined
let guides: Guides = {}
let snaps = true

const labelOf = (id: ModuleId) => MODULES.find((module) => module.id === id)?.label ?? ''
const shortLabelOf = (id: ModuleId) => labelOf(id).replace(/（(接收展示|每2分钟轮播)）/, '')
const isShown =
  ({ values }: WallpaperForm) =>
  (id: ModuleId) =>
    values[`shows-${id}`]

/** Where teachers place the modules by hand. */
export function drawLayout(form: WallpaperForm) {
  const { layoutMode } = form.values
  const modes: Record<DynamicDesktopSettings['layoutMode'], string> = { automatic: '自动布局', custom: '自定义' }
  const choose = (mode: string) => changeLayout(form, { layoutMode: mode as keyof typeof modes })
  return html`
    <div class="layout-mode">
      <div class="tabs" role="radiogroup" aria-label="布局方式" @keydown=${chooseByKey}>
        ${Object.entries(modes).map(
          ([mode, name]) => html`<button role="radio" aria-checked=${mode === layoutMode} tabindex=${mode === layoutMode ? 0 : -1}
            @click=${() => choose(mode)}>${name}</button>`,
        )}
      </div>
      <p>${layoutMode === 'custom' ? '选择模块，拖动摆放，保存后应用到桌面。' : '当前使用自动布局。点击“自定义”开始摆放模块。'}</p>
      ${
        layoutMode === 'custom'
          ? html`
              <button class="button quiet" @click=${() => changeLayout(form, { customLayout: arrangeAnew(layoutOf(form.values), isShown(form)) })}>恢复推荐布局</button>
              <button class="button quiet" @click=${() => cancelEdits(form)}>取消本次布局修改</button>`
          : null
      }
    </div>
    ${layoutMode === 'custom' ? drawWorkspace(form) : null}
    <p class="layout-note">布局仅保存在当前电脑。各模块可移动、拖动四角调整大小，也可输入位置和尺寸。当天课程完整显示，放顶部自动横排、放侧边自动竖排。保存后锁定，模块内容持续更新。</p>`
}

/** Goes to the editor, with the big text chosen. */
export function selectBigText(form: WallpaperForm): void {
  if (form.values.layoutMode !== 'custom') changeLayout(form, { layoutMode: 'custom' })
  selected = 'bigText'
  form.show('wallpaper/customLayout', boxId('bigText'))
}

/** What had no place before gets one that stays. */
function changeLayout(form: WallpaperForm, changes: Partial<WallpaperForm['values']>): void {
  stopDrag()
  form.edit({ ...changes, customLayout: changes.customLayout ?? layoutOf({ ...form.values, ...changes }) })
}

function cancelEdits({ stored, edit }: WallpaperForm): void {
  stopDrag()
  const { layoutMode, customLayout } = stored
  edit({ layoutMode, customLayout, ...switches((id) => stored[`shows-${id}`]) })
}

function drawWorkspace(form: WallpaperForm) {
  const shown = CUSTOM_CANVAS_MODULES.filter(isShown(form))
  if (selected && !shown.includes(selected)) selected = undefined
  const { items } = layoutOf(form.values)
  if (drag) items[drag.id] = drag.item
  queueMicrotask(fitPreview)
  return html`
    <div class="layout-workspace" style="--ratio: ${ratio}">
      <div class="layout-preview">
        <h3>桌面预览${
          hasOverlap(itemsOf(items, isShown(form)))
            ? html`<small class="overlap" role="status">部分模块重叠，可移动位置或调整尺寸。课程表会完整显示当天课程。</small>`
            : html`<small>按内容预设尺寸 · 示例内容</small>`
        }</h3>
        <div class="layout-viewport" ${ref(watchSize)}>
          <div class="wallpaper-look layout-desktop" style="width: ${DESKTOP.width}px; height: ${DESKTOP.height}px"
            ${ref((desktop) => desktop && showLook(desktop as HTMLElement, form.values))}>
            <div id="wallpaperLayoutCanvas" class="wallpaper-canvas" role="group" aria-label="模块布局画布">
              ${repeat(
                shown,
                (id) => id,
                (id) => drawBox(form, id, items[id]),
              )}
              <i class="guide" ?hidden=${guides.x === undefined} style="left: ${(guides.x ?? 0) * 100}%; top: 0; width: 0; height: 100%"></i>
              <i class="guide" ?hidden=${guides.y === undefined} style="top: ${(guides.y ?? 0) * 100}%; left: 0; height: 0; width: 100%"></i>
            </div>
          </div>
        </div>
        <div class="layout-status">
          <p role="status">${
            selected ? `已选中：${shortLabelOf(selected)}，可移动、拖动四角或输入尺寸` : '点击一个模块，再拖动到想放的位置'
          }</p>
          <label class="check"><input type="checkbox" .checked=${live(snaps)} @change=${({ target }: Event) => {
            snaps = (target as HTMLInputElement).checked
          }}>网格吸附</label>
        </div>
        ${selected && items[selected] ? drawProperties(form, selected, items[selected] as CustomModuleItem) : null}
      </div>
      ${drawToggles(form)}
    </div>`
}

function drawToggles(form: WallpaperForm) {
  const on = MODULES.filter(({ id }) => form.values[`shows-${id}`]).length
  const turnAll = (isOn: boolean) =>
    changeLayout(
      form,
      switches(() => isOn),
    )
  const caption = (id: ModuleId) => (id === 'seats' ? '独立底层 · 不占模块位置' : CUSTOM_MODULE_PRESETS[id].shape)
  return html`
    <div class="layout-modules">
      <h3>勾选显示模块<small>${on} 个模块</small></h3>
      <div class="buttons">
        <button class="button soft" ?disabled=${on === MODULES.length} @click=${() => turnAll(true)}>全选</button>
        <button class="button soft" ?disabled=${on === 0} @click=${() => turnAll(false)}>取消全选</button>
      </div>
      <div class="scroll">
        ${MODULES.map(
          ({ id }) => html`
            <label class="check">
              <input type="checkbox" .checked=${live(form.values[`shows-${id}`])}
                @change=${({ target }: Event) => changeLayout(form, { [`shows-${id}`]: (target as HTMLInputElement).checked })}>
              <span>${shortLabelOf(id)}<small>${caption(id)}</small></span>
            </label>`,
        )}
      </div>
    </div>`
}

// ---- One module on the canvas ----

const boxId = (id: CanvasModuleId) => `layout-${id}`

function drawBox(form: WallpaperForm, id: CanvasModuleId, item: CustomModuleItem | undefined) {
  const { fontScalePercent: overall, bigText } = form.values
  const place = (element?: Element) => {
    if (!(element instanceof HTMLElement) || !item) return
    placeOnCanvas(element, item, DESKTOP)
    const copy = element.querySelector<HTMLElement>('.big-text p')
    if (copy) apply(copy.parentElement as HTMLElement, copy, normalizeBigText(bigText))
  }
  const select = () => {
    if (selected === id) return
    selected = id
    form.redraw()
  }
  return html`
    <div id=${boxId(id)} class=${drag?.id === id ? 'layout-box dragged' : 'layout-box'} data-module=${id} role="button" tabindex="0"
      aria-label="${labelOf(id)}，拖动或用方向键移动" aria-pressed=${id === selected}
      data-size=${id === 'bigText' ? bigText.fontSize : (overall * (item?.fontScalePercent ?? 100)) / 10_000}
      ${ref(place)}
      @pointerdown=${(event: PointerEvent) => press(form, id, event)} @pointermove=${(event: PointerEvent) => follow(form, event)}
      @pointerup=${(event: PointerEvent) => drop(form, event)} @lostpointercapture=${(event: PointerEvent) => drop(form, event)}
      @pointercancel=${() => giveUp(form)}
      @focus=${select} @click=${select} @keydown=${(event: KeyboardEvent) => moveByKey(form, id, event)}>
      ${id === 'bigText' ? html`<div class="sample big-text"><p></p></div>` : drawSample(id)}
      ${(['nw', 'ne', 'sw', 'se'] as const).map((corner) => html`<i class="corner" data-corner=${corner}></i>`)}
    </div>`
}

function drawSample(id: Exclude<CanvasModuleId, 'bigText'>) {
  const extra = { missingHomework: '11/18', leaves: '1/2' }[id as string]
  return html`
    <b class="title">${id === 'missingHomework' ? '未交作业' : shortLabelOf(id)}${extra ? html`<small>${extra}</small>` : nothing}</b>
    <ul class="sample">
      ${SAMPLES[id].map(
        ({ label, text, names, end }) => html`
          <li>
            ${label ? html`<b>${label}</b>` : null}
            ${text ? html`<span>${text}</span>` : null}
            ${names?.map((name) => html`<span class="name">${name}</span>`)}
            ${end ? html`<em>${end}</em>` : null}
          </li>`,
      )}
    </ul>`
}

// ---- As large as there is room ----

const sizes = new ResizeObserver(() => requestAnimationFrame(fitPreview))

function watchSize(viewport?: Element): void {
  sizes.disconnect()
  if (viewport) sizes.observe(viewport)
}

function fitPreview(): void {
  const desktop = document.querySelector<HTMLElement>('.layout-desktop')
  const viewport = desktop?.parentElement
  if (!viewport?.clientWidth) return
  const scale = String(viewport.clientWidth / DESKTOP.width)
  // All that is drawn on it would be looked at again.
  if (viewport.style.getPropertyValue('--scale') !== scale) viewport.style.setProperty('--scale', scale)
  for (const box of desktop?.querySelectorAll<HTMLElement>('.layout-box') ?? []) fitSample(box)
}

/** What each sample was last fitted to: only one of them changes at a time. */
const fitted = new WeakMap<Element, string>()

function fitSample(box: HTMLElement): void {
  const sample = box.querySelector<HTMLElement>('.sample')
  const size = Number(box.dataset.size)
  if (!sample || !box.clientHeight) return
  const copy = sample.querySelector<HTMLElement>('.big-text > p')
  if (copy) fit(sample, copy, size)
  const wanted = [box.clientWidth, box.clientHeight, size].join()
  if (copy || fitted.get(sample) === wanted) return
  fitted.set(sample, wanted)

  box.style.setProperty('--size', String(size))
  if (box.dataset.module === 'courses') {
    const { columns, fontSize } = courseGridLayout(sample.clientWidth, sample.clientHeight * LINES, SAMPLES.courses.length)
    const { largest, least } = COURSE_TYPE
    sample.style.gridTemplateColumns = `repeat(${columns}, minmax(0, 1fr))`
    sample.style.fontSize = `${Math.max(least, Math.round(Math.min(largest, fontSize) * size))}px`
    return
  }
  const overflows = () => sample.scrollHeight > sample.clientHeight + 1 || sample.scrollWidth > sample.clientWidth + 1
  let type = Math.round(SAMPLE_TYPE.largest * size)
  sample.style.fontSize = `${type}px`
  while (type > SAMPLE_TYPE.least && overflows()) sample.style.fontSize = `${--type}px`
}

// ---- Moved and resized, by mouse, finger and keys ----

function press(form: WallpaperForm, id: CanvasModuleId, event: PointerEvent): void {
  const start = layoutOf(form.values).items[id]
  if (drag || event.button !== 0 || !start) return
  event.preventDefault()
  const box = event.currentTarget as HTMLElement
  const { width, height } = (box.parentElement as HTMLElement).getBoundingClientRect()
  drag = {
    id,
    pointer: event.pointerId,
    from: { x: event.clientX, y: event.clientY },
    canvas: { width, height },
    corner: (event.target as HTMLElement).dataset.corner as Corner | undefined,
    start,
    item: start,
    moves: false,
  }
  selected = id
  box.setPointerCapture(event.pointerId)
  window.addEventListener('blur', () => giveUp(form), { once: true })
  box.focus({ preventScroll: true })
  form.redraw()
}

function follow(form: WallpaperForm, { pointerId, clientX, clientY }: PointerEvent): void {
  if (drag?.pointer !== pointerId) return
  const { id, from, canvas, corner, start } = drag
  const [across, down] = [clientX - from.x, clientY - from.y]
  drag.moves ||= Math.hypot(across, down) > SLACK
  if (!drag.moves) return
  const by = { x: across / canvas.width, y: down / canvas.height }
  if (corner) drag.item = resizeItem(start, corner, by)
  else {
    const others = itemsOf(layoutOf(form.values).items, (other) => other !== id && isShown(form)(other))
    const moved = moveItem(start, { x: start.x + by.x, y: start.y + by.y }, snaps ? others : undefined)
    drag.item = moved.item
    guides = moved.guides
  }
  form.redraw()
}

function drop(form: WallpaperForm, { pointerId }: PointerEvent): void {
  if (drag?.pointer !== pointerId) return
  const { id, item, moves } = drag
  stopDrag()
  if (moves) place(form, id, item)
  else form.redraw()
}

/** The module is where it was before. */
function giveUp(form: WallpaperForm): void {
  if (!drag) return
  stopDrag()
  form.redraw()
}

function stopDrag(): void {
  drag = undefined
  guides = {}
}

const place = (form: WallpaperForm, id: CanvasModuleId, item: CustomModuleItem) =>
  form.edit({ customLayout: placeItem(layoutOf(form.values), id, item) })

function moveByKey(form: WallpaperForm, id: CanvasModuleId, event: KeyboardEvent): void {
  if (event.key === 'Escape') giveUp(form)
  const item = layoutOf(form.values).items[id]
  const [across, down] = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, -1], ArrowDown: [0, 1] }[event.key] ?? []
  if (!item || across === undefined || down === undefined) return
  event.preventDefault()
  const step = event.shiftKey ? 0.05 : 0.01
  const { x, y, w, h } = item
  if (event.altKey) place(form, id, { ...item, w: w + across * step, h: h + down * step })
  else place(form, id, moveItem(item, { x: x + across * step, y: y + down * step }).item)
}

// ---- By numbers ----

function drawProperties(form: WallpaperForm, id: CanvasModuleId, item: CustomModuleItem) {
  const entry = (key: 'x' | 'y' | 'w' | 'h', label: string, least = 0) => html`
    <label class="field">
      <span>${label}</span>
      <input class="input" type="number" min=${least} max="100" .value=${live(String(Math.round(item[key] * 1000) / 10))}
        @change=${({ target }: Event) => {
          const percent = (target as HTMLInputElement).valueAsNumber
          if (Number.isFinite(percent)) place(form, id, { ...item, [key]: percent / 100 })
          else form.redraw()
        }}>
    </label>`
  const { w, h } = CUSTOM_MODULE_PRESETS[id]
  return html`
    <div class="layout-properties">
      ${entry('x', '左侧位置 %')} ${entry('y', '顶部位置 %')} ${entry('w', '宽度 %', 12)} ${entry('h', '高度 %', 8)}
      <button class="button soft" @click=${() => place(form, id, { ...item, w, h })}>恢复推荐尺寸</button>
    </div>
    ${drawSize(form, id, item)}`
}

function drawSize(form: WallpaperForm, id: CanvasModuleId, item: CustomModuleItem) {
  const { bigText } = form.values
  const slider = {
    id: 'wallpaperLayoutFont',
    label: '字号',
    help: id === 'courses' ? '当天课程完整显示；宽框横排，长框竖排。' : '拖动四角调整尺寸；按 Alt + 方向键也可微调大小。',
  }
  return id === 'bigText'
    ? sizeSlider({ ...slider, unit: ' px', value: bigText.fontSize, least: 32, most: 240 }, (fontSize) =>
        form.edit({ bigText: { ...bigText, fontSize } }),
      )
    : sizeSlider({ ...slider, unit: '%', value: item.fontScalePercent ?? 100, least: 50, most: 200 }, (fontScalePercent) =>
        place(form, id, { ...item, fontScalePercent }),
      )
}
