import type { Connection } from '../../connection/main/connection'
import { isAccepted } from '../../connection/shared/envelope'
import { fields, firstText, list, text } from '../../desktop/shared/read'
import { coordinates, currentWeather, type LocationSettings, type WeatherReport } from '../shared/weather'

type Place = { name: string; at?: { latitude: number; longitude: number }; isGuess?: true }

const PATIENCE_MS = 8000

/** Finds out where the classroom is and asks for the weather there. */
export function createWeatherService({
  connection: { http, getIpLocationInfo },
  outside,
}: {
  connection: Pick<Connection, 'http' | 'getIpLocationInfo'>
  outside: { geocoding: string; weather: string }
}) {
  async function ask(service: string, path: string, query: Record<string, string>): Promise<unknown> {
    if (!service) throw new Error('no such service is set')
    const url = `${service}${path}?${new URLSearchParams(query)}`
    const { status, body } = await http({ url, timeoutMs: PATIENCE_MS, maxBytes: 1024 * 1024 })
    if (!isAccepted(status)) throw new Error(`HTTP ${status}`)
    return body
  }

  async function search(name: string): Promise<Place | undefined> {
    const [found] = list(fields(await ask(outside.geocoding, '/v1/search', { name, count: '1', language: 'zh', format: 'json' })).results)
    const { latitude, longitude } = fields(found)
    const at = coordinates(latitude, longitude)
    return at && { name: joined(firstText(found, 'admin1'), firstText(found, 'name')) || name, at }
  }

  /** By the town's name, where nothing has told more. */
  async function searched(place: Place, city: string): Promise<Place> {
    try {
      // The service knows places by one plain name.
      const found = (await search(place.name)) ?? (city ? await search(city.replace(/市$/, '')) : undefined)
      return found ?? place
    } catch (error) {
      console.warn('[weather] place not found:', error)
      return place
    }
  }

  async function locate({ locationMode, manualLocationName, manualLatitude, manualLongitude }: LocationSettings): Promise<Place> {
    if (locationMode === 'manual' && manualLatitude && manualLongitude) {
      const place = { name: manualLocationName || '手动位置', at: coordinates(manualLatitude, manualLongitude) }
      return place.at ? place : searched(place, '')
    }
    const answer = await getIpLocationInfo()
    if (!answer.success) return { ...(await searched({ name: '中国' }, '')), isGuess: true }
    const { region, latitude, longitude, ip } = answer.data
    const city = known(answer.data.city)
    const place = { name: joined(known(region), city) || known(ip) || '网络定位', at: coordinates(latitude, longitude) }
    return place.at ? place : searched(place, city)
  }

  /** Never fails: that it could not be had is a report, too. */
  return async function readWeather(settings: LocationSettings): Promise<WeatherReport> {
    const nothing = { temperature: null, code: null, wind: null }
    const { name, at, isGuess } = await locate(settings)
    const place = { place: name, ...(isGuess && { isGuess }) }
    if (!at) return { ...place, ...nothing, state: 'unplaced' }
    try {
      const reply = await ask(outside.weather, '/v1/forecast', {
        latitude: String(at.latitude),
        longitude: String(at.longitude),
        current: 'temperature_2m,weather_code,wind_speed_10m',
        timezone: 'auto',
      })
      return { ...place, ...currentWeather(reply), state: 'known' }
    } catch (error) {
      console.warn('[weather]', error)
      return { ...place, ...nothing, state: 'failed' }
    }
  }
}

const joined = (...names: string[]) => names.filter(Boolean).join(' · ')
/** Services say so when they do not know. */
const known = (value: string) => (['unknown', '未知'].includes(text(value)) ? '' : text(value))
