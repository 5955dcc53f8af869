import type { WeatherReport } from './weather'

declare module '../../desktop/shared/channels' {
  interface Requests {
    /** Answers at once when somebody has asked in the last hours. */
    'get-welcome-weather': () => WeatherReport
  }
}
