import { html } from 'lit-html'
import { moduleName, PAGED_MODULES, type PagedModuleId } from '../../../display-settings/shared/desktop-modules'
import { PAGE_SECONDS, type PageMode, pageMode, RANKING_LIMIT, RETENTION_MINUTES } from '../../../display-settings/shared/desktop-settings'
import { choice, numberEntry } from '../../../settings/kit/settings-fields'
import type { WallpaperForm } from './values'

const range = ({ least, most }: { least: number; most: number }) => `${least}～${most}`
const perPage = `系统默认（每页${PAGE_SECONDS.usual / 60}分钟）`

/** Times that people may set instead of the client's own, and what they are told when a number is not allowed. */
export const durations = [
  {
    mode: 'noticeRetentionMode',
    value: 'noticeRetentionMinutes',
    label: '自定义保留时长（分钟）',
    ...RETENTION_MINUTES,
    message: `通知保留时长请输入${range(RETENTION_MINUTES)}的整数（分钟）。`,
  },
  {
    mode: 'noticePageMode',
    value: 'noticePageSeconds',
    label: '自定义每页停留时长（秒）',
    ...PAGE_SECONDS,
    message: `每页停留时长请输入${range(PAGE_SECONDS)}的整数（秒）。`,
  },
  {
    mode: 'missingHomeworkPageMode',
    value: 'missingHomeworkPageSeconds',
    label: '自定义名单每页停留时长（秒）',
    ...PAGE_SECONDS,
    message: `名单每页停留时长请输入${range(PAGE_SECONDS)}的整数（秒）。`,
  },
] as const

const limit = { ...RANKING_LIMIT, presets: [5, 10, 20, 30, 50, 100], unit: '人' }

export const drawPaging = (form: WallpaperForm) => html`
  ${drawPageModes(form)}
  ${choice(form, 'noticeLimit', {
    label: '最近通知轮播条数',
    options: [
      [5, '最近5条'],
      [3, '最近3条'],
    ],
  })}
  ${choice(form, 'noticeRetentionMode', {
    label: '壁纸广播通知保留时长',
    help: `从通知到达时开始计时；历史通知按发送时间计算。可设${range(RETENTION_MINUTES)}分钟（${RETENTION_MINUTES.most / 1440}天），发送方截止时间更早时优先生效。到期仅从壁纸移除，广播记录保留。`,
    options: { default: `系统默认（${RETENTION_MINUTES.usual / 60}小时）`, custom: '用户自定义' },
  })}
  ${drawDuration(form, 'noticeRetentionMode')}
  ${choice(form, 'noticePageMode', {
    label: '通知与待办每页停留时长',
    help: `有多页时自动翻页，可设${range(PAGE_SECONDS)}秒。此设置不改变通知保留时长；班级待办仍按完成状态和截止时间显示。`,
    options: { auto: perPage, custom: '用户自定义' },
  })}
  ${drawDuration(form, 'noticePageMode')}
  ${choice(form, 'missingHomeworkPageMode', {
    label: '未交作业名单每页停留时长',
    help: `先在“显示模块”启用“未交作业学生”。仅展示当天已登记且尚未补交的名单，过期后自动转入本地历史查询；补交或撤销后移除。未登记不推断为未交。多页默认每${PAGE_SECONDS.usual / 60}分钟切换，可自定义${range(PAGE_SECONDS)}秒。`,
    options: { auto: perPage, custom: '用户自定义' },
  })}
  ${drawDuration(form, 'missingHomeworkPageMode')}
  ${numberEntry(form, 'rankingLimit', { label: '班级积分榜展示人数', ...limit })}
  ${numberEntry(form, 'schoolRankingLimit', { label: '全校积分榜展示人数', ...limit })}
  ${choice(form, 'rotationSeconds', {
    label: '作业与积分榜切换间隔',
    help: '完成当前模块分页后切换；只有一个可显示模块时持续显示。',
    options: [
      [180, '3分钟'],
      [120, '2分钟'],
    ],
  })}`

function drawDuration(form: WallpaperForm, mode: (typeof durations)[number]['mode']) {
  const duration = durations.find((one) => one.mode === mode)
  return duration && form.values[mode] === 'custom' ? numberEntry(form, duration.value, { ...duration, asTyped: true }) : null
}

/** A module for which nobody has chosen goes on following the layout. */
function drawPageModes(form: WallpaperForm) {
  const choose = (id: PagedModuleId, mode: PageMode) => form.edit({ pageModes: { ...form.values.pageModes, [id]: mode } })
  const modes: Record<PageMode, string> = { auto: '自动换页', single: '一屏显示' }
  return html`
    <div class="setting lines">
      <div><label>模块分页方式</label><p>一屏显示会调整列数和字号。空间不足时仍会换页，保留完整内容。</p></div>
      <ul class="wallpaper-page-modes">
        ${PAGED_MODULES.map((id) => {
          const label = moduleName(id)
          const chosen = pageMode(form.values, id)
          return html`
            <li>
              <span>${label}</span>
              <span class="tabs" role="group" aria-label=${label}>${Object.entries(modes).map(
                ([mode, name]) =>
                  html`<button aria-pressed=${mode === chosen} @click=${() => choose(id, mode as PageMode)}>${name}</button>`,
              )}</span>
            </li>`
        })}
      </ul>
    </div>`
}
