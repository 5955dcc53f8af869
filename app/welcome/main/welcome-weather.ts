import type { Clock } from '../../desktop/main/clock'
import { type LocationSettings, placeKey, type WeatherReport } from '../shared/weather'

const KEPT_MS = 3 * 3_600_000
/** The network is often up later than the PC. */
const RETRY_MS = 10 * 60_000

/** The weather for the home page, which asks whenever it is looked at; the service is asked only every few hours. */
export function createWelcomeWeather({
  clock,
  getSettings,
  readWeather,
}: {
  clock: Clock
  getSettings: () => LocationSettings
  readWeather: (settings: LocationSettings) => Promise<WeatherReport>
}) {
  let asked: { where: string; at: number; report: Promise<WeatherReport>; last?: WeatherReport } | undefined

  return function getWelcomeWeather(): Promise<WeatherReport> {
    const settings = getSettings()
    const where = placeKey(settings)
    const before = asked?.where === where ? asked : undefined
    if (before && clock.steadyNow() - before.at < (before.last && before.last.state !== 'known' ? RETRY_MS : KEPT_MS)) return before.report

    const request: NonNullable<typeof asked> = { where, at: clock.steadyNow(), report: readWeather(settings).then(keep) }
    asked = request
    return request.report

    function keep(report: WeatherReport): WeatherReport {
      // A failure leaves the temperature that was known.
      const temperature = report.state === 'failed' ? (before?.last?.temperature ?? null) : report.temperature
      request.last = { ...report, temperature }
      return request.last
    }
  }
}
