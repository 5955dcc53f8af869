/** How the build names itself, for footers and version badges. */
export type AppBranding = { baseName: string; editionName: string; displayName: string; footerLines: string[]; version: string }

export type ConfirmDialog = { title?: string; message?: string; detail?: string }

/** What pages ask. */
export type Requests = {
  'get-app-branding': () => AppBranding
  'show-app-confirm-dialog': (dialog: ConfirmDialog) => boolean
}

/** What pages say without waiting for an answer. */
export type Messages = {
  log: (value: unknown) => void
  'set-ignore-mouse-events': (ignore: boolean) => void
  'minimize-window': () => void
}

/** What the main process announces. */
export type Pushes = {
  'switch-dashboard-tab': (tool: string) => void
}
