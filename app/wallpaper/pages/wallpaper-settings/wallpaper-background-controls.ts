import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { ref } from 'lit-html/directives/ref.js'
import type { DynamicDesktopSettings } from '../../../display-settings/shared/desktop-settings'
import { icon } from '../../../page-kit/icons'
import { choice, row, unfolding } from '../../../settings/kit/settings-fields'
import { surfacePalette } from '../../shared/surface-palette'
import { showLook } from '../wallpaper-look'
import { colourInput, sizeSlider } from './inputs'
import type { WallpaperForm } from './values'

type Mode = DynamicDesktopSettings['backgroundMode']

const THEMES: Readonly<Record<DynamicDesktopSettings['theme'], string>> = {
  system: '当前系统壁纸',
  windows10: 'Windows 10 · Hero',
  bloom: 'Windows 11 · Bloom',
  windows8: 'Windows 8 · 雏菊',
  windows7: 'Windows 7 · Harmony',
  blackboard: '黑板绿',
}

const PRESETS: readonly { label: string; mode: Mode; colour?: string }[] = [
  { label: '默认', mode: 'default' },
  { label: '黑板色', mode: 'custom', colour: '#203d36' },
  { label: '蓝色', mode: 'custom', colour: '#123960' },
  { label: '白色', mode: 'custom', colour: '#ffffff' },
  { label: '浅灰', mode: 'custom', colour: '#eef2f6' },
  { label: '米白', mode: 'custom', colour: '#fff8e7' },
  { label: '浅绿', mode: 'custom', colour: '#e4efe8' },
  { label: '淡紫', mode: 'custom', colour: '#eee8f5' },
  { label: '无背景', mode: 'none' },
]

/** From light to dark; each column is one hue. */
const COLOURS = `
  #ffffff #f1f5f9 #fee2e2 #ffedd5 #fef3c7 #ecfccb #dcfce7 #ccfbf1 #dbeafe #ede9fe
  #e2e8f0 #cbd5e1 #fca5a5 #fdba74 #fde68a #bef264 #86efac #5eead4 #93c5fd #c4b5fd
  #94a3b8 #64748b #f87171 #fb923c #facc15 #84cc16 #22c55e #14b8a6 #3b82f6 #8b5cf6
  #475569 #334155 #dc2626 #ea580c #ca8a04 #4d7c0f #15803d #0f766e #1d4ed8 #6d28d9
  #1e293b #0f172a #7f1d1d #7c2d12 #713f12 #365314 #14532d #134e4a #1e3a8a #4c1d95`
  .trim()
  .split(/\s+/)
const OPACITIES = [0, 25, 30, 50, 75, 80, 90, 100]

/** What somebody has typed that is no colour yet, and whether they have left the field like that. */
let typed: string | undefined
let isUnfinished = false

/** The theme, and how the cards on it look. */
export function drawBackground(form: WallpaperForm) {
  const { theme, textColorMode, textColor, fontScalePercent } = form.values
  return html`
    <div class="setting lines">
      <label id="theme-label">动态桌面主题</label>
      <div class="wallpaper-themes" role="group" aria-labelledby="theme-label">
        ${Object.entries(THEMES).map(
          ([id, label]) => html`
            <button aria-label=${label} aria-pressed=${id === theme} @click=${() => form.edit({ theme: id as keyof typeof THEMES })}>
              <span class="wallpaper-look" data-theme=${id}>${id === 'system' ? icon('monitor') : null}</span>
              ${label.split(' · ').map((line) => html`<span>${line}</span>`)}
            </button>`,
        )}
      </div>
    </div>
    <div class="with-preview">
      <div>
        ${drawSurface(form)}
        ${choice(form, 'textColorMode', { label: '文字颜色', options: { auto: '自动配色', custom: '自选颜色' } })}
        ${
          textColorMode === 'custom'
            ? row(
                { id: 'textColor', label: '自选文字颜色' },
                colourInput('textColor', textColor, (colour) => form.edit({ textColor: colour })),
              )
            : null
        }
        ${sizeSlider(
          { id: 'fontScalePercent', label: '文字大小', unit: '%', value: fontScalePercent, least: 80, most: 130, step: 5 },
          (size) => form.edit({ fontScalePercent: size }),
        )}
      </div>
      ${drawPreview(form)}
    </div>`
}

function drawSurface(form: WallpaperForm) {
  const { backgroundMode: mode, backgroundColor: colour } = form.values
  const isChosen = (preset: (typeof PRESETS)[number]) => preset.mode === mode && (mode !== 'custom' || preset.colour === colour)
  const choose = (next: Mode, chosen = colour) => {
    typed = undefined
    isUnfinished = false
    form.edit({ backgroundMode: next, backgroundColor: chosen, ...(next === 'default' && { backgroundOpacity: 90 }) })
  }
  const opacity = mode === 'default' ? 90 : form.values.backgroundOpacity
  /** The opacity of the theme's own surface is fixed, so another one needs a colour that is chosen. */
  const setOpacity = (backgroundOpacity: number) => {
    if (mode === 'default') choose('custom', '#0c2a22')
    form.edit({ backgroundOpacity })
  }
  return html`
    <div class="setting lines">
      <div><label id="surface-label">信息模块背景</label><p>班主任寄语与其他模块统一使用此背景。</p></div>
      <div class="wallpaper-presets" role="group" aria-labelledby="surface-label">
        ${PRESETS.map(
          (preset) => html`
            <button aria-pressed=${isChosen(preset)} @click=${() => choose(preset.mode, preset.colour)}>
              <i data-mode=${preset.mode} style=${preset.colour ? `background: ${preset.colour}` : ''}></i>${preset.label}
            </button>`,
        )}
      </div>
      ${PRESETS.some(isChosen) ? null : html`<p role="status">当前：自选 ${colour.toUpperCase()}</p>`}
    </div>
    ${unfolding('自选颜色（展开方格色板）', drawPalette(form, choose))}
    <div class="setting lines">
      <div>
        <label id="opacity-label">背景不透明度</label>${OPACITIES.includes(opacity) ? null : html`<span class="wallpaper-now">当前 ${opacity}%</span>`}
        <p>${mode === 'none' ? '当前为无背景；选择底色后可调整不透明度。' : '0% 全透明，100% 不透明；数值越大，背景越实。'}</p>
      </div>
      <div class="tabs wallpaper-opacity" role="group" aria-labelledby="opacity-label">
        ${OPACITIES.map(
          (percent) => html`<button aria-pressed=${mode !== 'none' && percent === opacity} ?disabled=${mode === 'none'}
            @click=${() => setOpacity(percent)}>${percent}%</button>`,
        )}
      </div>
    </div>`
}

function drawPalette(form: WallpaperForm, choose: (mode: Mode, colour?: string) => void) {
  const { backgroundMode, backgroundColor } = form.values
  const follow = ({ target }: Event) => {
    typed = (target as HTMLInputElement).value
    const digits = /^#?([0-9a-f]{6})$/i.exec(typed.trim())?.[1]
    if (digits) choose('custom', `#${digits.toLowerCase()}`)
  }
  const check = () => {
    isUnfinished = typed !== undefined
    form.redraw()
  }
  return html`
    <div class="wallpaper-palette" role="group" aria-label="背景颜色" @keydown=${moveInGrid}>
      ${COLOURS.map((colour) => {
        const name = colour.toUpperCase()
        const isChosen = backgroundMode === 'custom' && colour === backgroundColor
        return html`<button aria-label="背景颜色 ${name}" title=${name} aria-pressed=${isChosen}
          style="background: ${colour}; color: ${surfacePalette(colour).text}" @click=${() => choose('custom', colour)}>${isChosen ? icon('check') : null}</button>`
      })}
    </div>
    <div class="wallpaper-hex">
      <label for="wallpaperBackgroundHex">颜色值</label>
      <input id="wallpaperBackgroundHex" class="input" maxlength="7" placeholder="#FFFFFF" autocomplete="off" spellcheck="false"
        aria-invalid=${isUnfinished || nothing} .value=${live(typed ?? backgroundColor.toUpperCase())} @input=${follow} @change=${check}>
      <label class="button soft">更多颜色…${colourInput('wallpaperMoreColors', backgroundColor, (colour) => choose('custom', colour))}</label>
      <p role="alert">${isUnfinished ? '请输入完整的六位颜色值，例如 #336699。' : ''}</p>
    </div>`
}

/** Moves the focus from cell to cell; up and down by as many as stand in a row now. */
function moveInGrid(event: KeyboardEvent): void {
  const grid = event.currentTarget as HTMLElement
  const cells = [...grid.querySelectorAll('button')]
  const at = cells.indexOf(document.activeElement as HTMLButtonElement)
  const columns = getComputedStyle(grid).gridTemplateColumns.split(' ').length
  const step = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -columns, ArrowDown: columns }[event.key]
  if (at < 0 || step === undefined) return
  event.preventDefault()
  cells[Math.min(cells.length - 1, Math.max(0, at + step))]?.focus()
}

const drawPreview = ({ values }: WallpaperForm) => html`
  <figure class="wallpaper-look" aria-label="效果预览" ${ref((desktop) => desktop && showLook(desktop as HTMLElement, values))}>
    <div class="wallpaper-card" style="--scale: ${values.fontScalePercent / 100}"><b>班主任寄语 · 今日课程</b><p>动态壁纸文字预览</p></div>
  </figure>`
