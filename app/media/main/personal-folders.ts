import type { App } from 'electron'

/**
 * Where the user's own things lie, asked anew each time. Windows names no folder that was removed, or that lies on a
 * server out of reach: what comes meanwhile is kept with the client's files.
 */
export const createPersonalFolders =
  ({ app, userData }: { app: Pick<App, 'getPath'>; userData: string }) =>
  (name: 'desktop' | 'documents' | 'downloads' | 'videos') =>
  (): string => {
    try {
      return app.getPath(name)
    } catch (error) {
      console.warn('[files] kept with the client’s own:', error)
      return userData
    }
  }
