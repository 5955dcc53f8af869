export { NsisUpdater } from 'electron-updater'
export { ElectronHttpExecutor } from 'electron-updater/out/electronHttpExecutor'
export { GenericProvider } from 'electron-updater/out/providers/GenericProvider'
