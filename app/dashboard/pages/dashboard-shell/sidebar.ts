import type { OwnClass } from '../../../connection/kit/own-class'
import { ask } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { brandingLines } from './branding'

const COLLAPSED = 'tavrel_dashboard_sidebar_collapsed'
/** Large letters leave so little room that the tool needs it more than the areas' names, unless somebody wants those. */
const NARROW = matchMedia('(max-width: 959px)')

export function startSidebar(): void {
  const button = element('collapse')
  let chosen: string | null = null
  try {
    chosen = localStorage.getItem(COLLAPSED)
  } catch (error) {
    console.error('[Dashboard] 读取侧边栏状态失败:', error)
  }

  const isCollapsed = () => (chosen ? chosen === '1' : NARROW.matches)

  function draw() {
    const collapsed = isCollapsed()
    document.body.classList.toggle('sidebar-collapsed', collapsed)
    button.ariaExpanded = String(!collapsed)
    button.ariaLabel = collapsed ? '展开一级导航' : '收起一级导航'
    button.title = collapsed ? '展开侧边栏' : '收起侧边栏'
  }

  button.onclick = () => {
    chosen = isCollapsed() ? '0' : '1'
    draw()
    localStorage.setItem(COLLAPSED, chosen)
  }
  NARROW.onchange = draw
  draw()

  ask('get-app-branding').then(
    (branding) => {
      const { name, edition, version } = brandingLines(branding)
      const lines = element('branding')
      lines.ariaLabel = lines.title = `当前客户端版本 ${version}`
      lines.textContent = [name, edition, version].filter(Boolean).join(' ')
      const website = element('v3-website') as HTMLAnchorElement
      website.href = branding.websiteUrl
      website.hidden = !branding.websiteUrl
    },
    (error) => console.error('[Dashboard] 加载应用标识失败:', error),
  )
}

/** Shows whose classroom this is. Names that are still on their way leave what is shown. */
export function showClassIdentity({ schoolName, className }: OwnClass): void {
  if (!className || className === '班级信息同步中') return
  element('class-name').textContent = className
  element('school-name').textContent = shortSchoolName(schoolName)
  element('school-name').title = schoolName
  element('class-identity').hidden = false
  element('sidebar').classList.add('v3-has-class-identity')
}

/** Without the county that it begins with, when enough of a name is left. */
const shortSchoolName = (name: string) => name.replace(/^.{2,8}?县(?=.{3})/, '')
