/** How the client comes up: with Windows whatever happens, with the class logged in, and out of sight. */
export type StartupPreferences = { forceStartup: boolean; autoLogin: boolean; startMinimized: boolean }
