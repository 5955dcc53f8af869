import type { AppBranding } from '../../../desktop/shared/desktop-channels'

/** How the client names itself at the foot of the sidebar: two lines and its version. */
export function brandingLines({ footerLines, baseName, editionName, version }: AppBranding) {
  const number = version.trim().replace(/^v/i, '')
  const isVersion = (part: string) => part.trim().replace(/^v/i, '') === number
  return {
    name: footerLines[0] || baseName || 'Tavrel',
    edition: (footerLines[1] || editionName)
      .split(/\s*[·|｜]\s*/)
      .filter((part) => part && !isVersion(part))
      .join(' · '),
    version: number ? `V${number}` : '版本号暂未读取',
  }
}
