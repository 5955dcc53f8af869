import { spawn } from 'node:child_process'
import { request as requestPlainly } from 'node:http'
import { type Agent, request as requestSecurely } from 'node:https'
import { join } from 'node:path'
import type { ProgressInfo, UpdateInfo } from 'electron-updater'
import { extend } from '../../desktop/shared/assign'

/** What happens while the feed is read and an installer comes. */
export interface AutoUpdaterEvents {
  available: (info: UpdateInfo) => void
  notAvailable: (info: UpdateInfo) => void
  progress: (progress: ProgressInfo) => void
  /** The installer has arrived; its signature is still to be tested. */
  downloaded: (info: UpdateInfo & { downloadedFile: string }) => void
  failed: (error: Error) => void
}

/** Reads the feed, fetches an installer and starts it. Events tell how that went: none of the promises rejects. */
export interface AutoUpdater {
  check(feedUrl: string): Promise<void>
  download(): Promise<void>
  /** Starts the installer, which takes over once the client has ended. False when Windows does not let it start. */
  install(relaunch: boolean): boolean
}

export type LoadAutoUpdater = (events: AutoUpdaterEvents) => Promise<AutoUpdater>

/** Loads the updater with the first update: it is large, and most days nobody needs it. */
export const createAutoUpdaterLoader =
  (client: {
    version: string
    displayName: string
    platform: NodeJS.Platform
    arch: string
    userData: string
    /** Where installers wait, which are large. */
    cacheFolder: string
    appFolder: string
    secureAgent: Agent
    debug: boolean
  }): LoadAutoUpdater =>
  async (events) => {
    const { NsisUpdater, ElectronHttpExecutor, GenericProvider } = await import('./later/installer-library')

    /** Makes the updater trust the same certificates as the client's other requests. */
    class HttpExecutor extends ElectronHttpExecutor {
      override createRequest(options: object, callback: (response: never) => void) {
        const { protocol } = options as { protocol?: string }
        if (protocol === 'http:') return requestPlainly(options, callback as never) as never
        return requestSecurely({ ...options, agent: client.secureAgent }, callback as never) as never
      }
      /** Requests of this kind do not follow redirects by themselves: the executor does. */
      protected override addRedirectHandlers() {}
    }

    type FeedOptions = ConstructorParameters<typeof GenericProvider>
    class Feed extends GenericProvider {
      constructor(configuration: FeedOptions[0], updater: FeedOptions[1], options: FeedOptions[2]) {
        super(configuration, updater, { ...options, platform: client.platform as FeedOptions[2]['platform'] })
      }
    }

    let isStarted = false
    /**
     * Says at once whether a program was started. The library itself would hear of a failure only once the client has ended, and
     * would then try other ways, none of which exists here.
     */
    class Updater extends NsisUpdater {
      protected override async spawnLog(program: string, args: string[] = []): Promise<boolean> {
        isStarted = startAlone(program, args)
        return true
      }
    }
    const updater = new Updater(null, {
      version: client.version,
      name: client.displayName,
      isPackaged: true,
      appUpdateConfigPath: join(client.appFolder, 'assets', 'app-update.yml'),
      userDataPath: client.userData,
      baseCachePath: client.cacheFolder,
      whenReady: async () => {},
      // The client ends by its own ways.
      relaunch() {},
      quit() {},
      onQuit() {},
    })
    extend(updater, { httpExecutor: new HttpExecutor() })
    updater.autoDownload = false
    // Quitting must not install an update whose signature was not tested.
    updater.autoInstallOnAppQuit = false
    // Only the installer itself is signed, not what it would fetch or be put together from.
    updater.disableWebInstaller = true
    updater.disableDifferentialDownload = true
    updater.requestHeaders = {
      'Cache-Control': 'no-cache',
      'X-Desktop-Arch': client.arch,
      'X-Desktop-Client-Version': client.version,
    }
    const log = (tell: (...said: unknown[]) => void) => (said: unknown) => tell('[updater]', said)
    updater.logger = {
      info: log(console.info),
      warn: log(console.warn),
      error: log(console.error),
      ...(client.debug && { debug: log(console.info) }),
    }
    updater.on('update-available', events.available)
    updater.on('update-not-available', events.notAvailable)
    updater.on('download-progress', events.progress)
    updater.on('update-downloaded', events.downloaded)
    updater.on('error', events.failed)

    /** Ignores how a promise ends, because every failure comes as an event too. */
    const told = () => {}
    return {
      async check(url) {
        updater.setFeedURL({ provider: 'custom', updateProvider: Feed as never, url })
        await updater.checkForUpdates().then(told, told)
      },
      download: () => updater.downloadUpdate().then(told, told),
      install(relaunch) {
        isStarted = false
        return updater.install(true, relaunch) && isStarted
      },
    }
  }

/** Starts a program that outlives the client, and says whether there is one. */
function startAlone(program: string, args: readonly string[]): boolean {
  try {
    const started = spawn(program, args, { detached: true, stdio: 'ignore' })
    // Without a listener, an error would be thrown. The missing `pid` says already that the program has not started.
    started.on('error', () => {})
    started.unref()
    if (started.pid !== undefined) return true
    console.error('[update] the installer does not start:', program)
  } catch (error) {
    // Windows makes `spawn` throw for programs that it takes for dangerous.
    console.error('[update] the installer does not start:', error)
  }
  return false
}
