import type { ClassData } from '../../class-data/main'
import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import type { MainWindowControl } from '../../desktop/main/main-window'
import type { ClientStart } from '../../desktop/main/process'
import type { DisplaySettings } from '../../display-settings/main'
import { startWelcomeAutoSwitch } from './auto-switch'
import { createWeatherService } from './weather-service'
import { createWelcomeWeather } from './welcome-weather'

export interface WelcomeNeeds {
  connection: Connection
  classData: ClassData
  displaySettings: DisplaySettings
  mainWindow: MainWindowControl
  start: Pick<ClientStart, 'identity'>
}

/** The class's home page: when it comes up by itself, and the weather on it. */
export function createWelcome(core: Core, { connection, classData, displaySettings, mainWindow, start }: WelcomeNeeds) {
  const { clock, quit, channels, senders, stage, teachingMode } = core
  const readWeather = createWeatherService({ connection, outside: start.identity.outside })
  const getSettings = displaySettings.getWelcomeQuoteSettingsSync
  channels.answer('get-welcome-weather', senders.page('welcome'), createWelcomeWeather({ clock, getSettings, readWeather }))
  startWelcomeAutoSwitch({ clock, quit, connection, classData, displaySettings, mainWindow, stage, isTaught: teachingMode.look })
  return { readWeather }
}

export type Welcome = ReturnType<typeof createWelcome>
