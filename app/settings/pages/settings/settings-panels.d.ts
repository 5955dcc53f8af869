/** What the features bring along; the build gathers it (scripts/gathered.ts). */
declare module 'settings-panels' {
  const panels: readonly import('../../kit/settings-panel').SettingsPanel[]
  export default panels
}
