import { html, nothing } from 'lit-html'
import { MODULES, SIDE_MODULES, type SideModuleId } from '../../../display-settings/shared/desktop-modules'
import { icon } from '../../../page-kit/icons'
import { choice } from '../../../settings/kit/settings-fields'
import type { WallpaperForm } from './values'

type Slot = SideModuleId | ''

/** The place for which somebody is choosing a module. */
let open: number | undefined

const GUTTERS = [0, 20, 25, 30, 35, 40, 50, 60] as const
const nameOf = (slot: Slot) => MODULES.find(({ id }) => id === slot)?.label ?? '不指定'

export const drawOrdering = (form: WallpaperForm) => html`
  ${choice(form, 'iconGutter', {
    label: '左侧图标预留区域（%）',
    help: '默认左侧40%留给图标，右侧约60%展示信息，可按电脑布局调整。',
    more: GUTTERS.some((percent) => percent === form.values.iconGutter) ? undefined : `当前：${form.values.iconGutter}%`,
    options: GUTTERS.map((percent) => [percent, `${percent}%`]),
  })}
  <div class="setting lines">
    <div>
      <label id="dynamicDesktopSideSlots-label">信息卡片优先顺序（最多5个）</label>
      <p>点击模块名称更换，用上下箭头调整顺序。其他已勾选卡片随后展示；空间不足时分组轮播。</p>
    </div>
    <ol class="wallpaper-slots" aria-labelledby="dynamicDesktopSideSlots-label">
      ${form.values.sideSlots.map((_, index) => drawSlot(form, index))}
    </ol>
  </div>`

function drawSlot(form: WallpaperForm, index: number) {
  const slots = form.values.sideSlots
  const current = slots[index] ?? ''
  const place = `第${index + 1}位模块`
  const turn = (next: number | undefined) => {
    open = next
    form.redraw()
  }
  /** The focus goes with the module. */
  const change = ({ currentTarget }: Event, sideSlots: Slot[], place: number) => {
    const list = (currentTarget as HTMLElement).closest('ol')
    open = undefined
    form.edit({ sideSlots })
    list?.querySelectorAll<HTMLElement>('.slot')[place]?.focus()
  }
  const swap = (event: Event, other: number) =>
    change(
      event,
      slots.map((slot, at) => (at === index ? (slots[other] ?? '') : at === other ? current : slot)),
      other,
    )
  const option = (slot: Slot) => {
    const taken = slot ? slots.indexOf(slot) : -1
    const isElsewhere = taken >= 0 && taken !== index
    return html`<button class="button soft" aria-pressed=${slot === current} ?disabled=${isElsewhere}
      title=${isElsewhere ? `已在第${taken + 1}位，可用上下箭头调整` : nothing}
      @click=${(event: Event) =>
        change(
          event,
          slots.map((other, at) => (at === index ? slot : other)),
          index,
        )}>${nameOf(slot)}</button>`
  }
  return html`
    <li>
      <b>${index + 1}</b>
      <button class="slot" aria-label="更换${place}" aria-expanded=${open === index} @click=${() => turn(open === index ? undefined : index)}>
        <span>${nameOf(current)}</span><span>更换 ${icon('down')}</span>
      </button>
      <button class="button quiet icon-only" aria-label="${place}上移" ?disabled=${index === 0} @click=${(event: Event) => swap(event, index - 1)}>${icon('up')}</button>
      <button class="button quiet icon-only" aria-label="${place}下移" ?disabled=${index === slots.length - 1}
        @click=${(event: Event) => swap(event, index + 1)}>${icon('down')}</button>
      ${open === index ? html`<div class="slot-options" role="group" aria-label="选择${place}">${(['', ...SIDE_MODULES] as const).map(option)}</div>` : null}
    </li>`
}
