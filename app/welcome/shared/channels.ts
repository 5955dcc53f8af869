import type { WeatherReport } from './weather'

declare module '../../desktop/shared/channels' {
  interface Requests {
    /** At once when it was asked for in the last hours. */
    'get-welcome-weather': () => WeatherReport
  }
}
