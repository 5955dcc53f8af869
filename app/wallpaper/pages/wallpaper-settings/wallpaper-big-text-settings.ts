import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { ref } from 'lit-html/directives/ref.js'
import type { Outcome } from '../../../desktop/shared/outcome'
import { BIG_TEXT_PRESETS, bigTextDisplayText, normalizeBigText } from '../../../display-settings/shared/big-text'
import { unit } from '../../../page-kit/box'
import { ask, tell, textForPeople } from '../../../page-kit/channels'
import { choice, linesEntry, nestedForm, row, toggle } from '../../../settings/kit/settings-fields'
import { apply, fit } from '../wallpaper-big-text'
import { showLook } from '../wallpaper-look'
import { colourInput, sizeSlider } from './inputs'
import { layoutOf, type WallpaperForm } from './values'
import { selectBigText } from './wallpaper-custom-layout-editor'

/** How large the preview is, as a part of the desktop's size. */
const PREVIEW_SCALE = 0.45

let redraw = () => {}
let isBusy = false
/** Ends the preview on the desktop. Undefined while there is none. */
let preview: ReturnType<typeof setTimeout> | undefined
let said: { text: string; tone: 'good' | 'warn' } | undefined

/** Forgets the preview on the desktop, which has ended by itself or with a save. */
export function forgetPreview(): void {
  clearTimeout(preview)
  preview = undefined
  said = undefined
  redraw()
}

export function drawBigText(form: WallpaperForm) {
  redraw = form.redraw
  const isOn = form.values['shows-bigText']
  const own = nestedForm(form, 'bigText')
  const { presets, fontSize, color, backgroundMode, backgroundColor } = own.values
  const text = bigTextDisplayText(normalizeBigText(own.values))
  const tick = (preset: string) =>
    own.edit({ presets: presets.includes(preset) ? presets.filter((one) => one !== preset) : [...presets, preset] })
  return html`
    ${toggle(form, 'shows-bigText', { id: 'wallpaperBigTextEnabled', label: '显示桌面大字' })}
    <div class="with-preview">
      <div>
        <div class="setting lines">
          <label id="presets-label">预设内容</label>
          <div class="wallpaper-phrases" role="group" aria-labelledby="presets-label">
            ${BIG_TEXT_PRESETS.map(
              (preset) =>
                html`<label class="check"><input type="checkbox" .checked=${live(presets.includes(preset))} @change=${() => tick(preset)}>${preset}</label>`,
            )}
          </div>
        </div>
        ${linesEntry(own, 'text', { id: 'wallpaperBigTextContent', label: '自定义文字（可选）', longest: 160, rows: 3 })}
        ${row(
          { id: 'wallpaperBigTextColor', label: '文字颜色' },
          colourInput('wallpaperBigTextColor', color, (chosen) => own.edit({ color: chosen })),
        )}
        ${choice(own, 'backgroundMode', { id: 'wallpaperBigTextBackground', label: '背景', options: { none: '无背景', custom: '纯色背景' } })}
        ${
          backgroundMode === 'custom'
            ? row(
                { id: 'wallpaperBigTextBackgroundColor', label: '背景色' },
                colourInput('wallpaperBigTextBackgroundColor', backgroundColor, (chosen) => own.edit({ backgroundColor: chosen })),
              )
            : null
        }
        ${sizeSlider(
          {
            id: 'wallpaperBigTextSize',
            label: '字号',
            help: '文字会按区域自动换行和缩小。位置和显示区域可在「自定义布局」调整。',
            unit: ' px',
            value: fontSize,
            least: 32,
            most: 240,
          },
          (size) => own.edit({ fontSize: size }),
        )}
      </div>
      <div class="wallpaper-phrase">
        <h3>设置内预览</h3>
        <figure class="wallpaper-look" ${ref((desktop) => desktop && showLook(desktop as HTMLElement, form.values))}>
          <div class="big-text" ${ref((frame) => drawFrame(frame, form))}>
            <p ?hidden=${!text}></p>
            <span ?hidden=${text !== ''}>勾选预设或输入自定义文字</span>
          </div>
        </figure>
        <div class="buttons">
          <button class="button soft" ?disabled=${isBusy || !isOn || !text} @click=${() => work(() => show(form))}>在本机桌面预览</button>
          ${preview && html`<button class="button quiet" ?disabled=${isBusy} @click=${() => work(stop)}>结束预览</button>`}
          <button class="button quiet" ?disabled=${!isOn} @click=${() => selectBigText(form)}>调整位置</button>
        </div>
        <p id="wallpaperBigTextPreviewStatus" role="status" data-tone=${said?.tone}>${said?.text ?? '桌面预览会暂时收起设置窗口，30 秒后恢复已保存的壁纸。'}</p>
      </div>
    </div>`
}

const sizes = new ResizeObserver((entries) => {
  for (const { target } of entries) fitFrame(target as HTMLElement)
})
const largest = new WeakMap<HTMLElement, number>()

function drawFrame(frame: Element | undefined, { values }: WallpaperForm): void {
  const copy = frame?.querySelector('p')
  if (!(frame instanceof HTMLElement) || !copy) return
  apply(frame, copy, normalizeBigText(values.bigText))
  largest.set(frame, PREVIEW_SCALE * values.bigText.fontSize)
  sizes.observe(frame)
  // Its size is known once the whole card is drawn.
  queueMicrotask(() => fitFrame(frame))
}

function fitFrame(frame: HTMLElement): void {
  const copy = frame.querySelector('p')
  if (copy) fit(frame, copy, Math.round((largest.get(frame) ?? 1) * unit()))
}

async function work(act: () => Promise<void>): Promise<void> {
  isBusy = true
  redraw()
  try {
    await act()
  } catch (error) {
    said = { text: textForPeople(error) || '操作失败，请重试。', tone: 'warn' }
  }
  isBusy = false
  redraw()
  document.getElementById('wallpaperBigTextPreviewStatus')?.scrollIntoView({ block: 'nearest' })
}

const fail = ({ message }: Outcome, otherwise: string) => {
  said = { text: message || otherwise, tone: 'warn' }
}

async function show({ values }: WallpaperForm): Promise<void> {
  const { bigText, layoutMode } = values
  const outcome = await ask('preview-wallpaper-big-text', {
    bigText: normalizeBigText(bigText),
    layoutMode,
    customLayout: layoutOf(values),
  })
  if (!outcome.success) return fail(outcome, '无法在本机桌面预览。')
  clearTimeout(preview)
  preview = setTimeout(forgetPreview, Math.max(1, outcome.expiresAt - Date.now()))
  said = { text: '正在本机桌面预览。', tone: 'good' }
  tell('minimize-window')
}

async function stop(): Promise<void> {
  const outcome = await ask('stop-wallpaper-big-text-preview')
  if (outcome.success) forgetPreview()
  else fail(outcome, '结束预览失败。')
}
