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

  const found = new Map<string, Place>()

  /** Searches for a place once: places stay where they are. */
  async function search(name: string): Promise<Place | undefined> {
    const place = found.get(name) ?? (await searchAnew(name))
    if (place) found.set(name, place)
    return place
  }

  async function searchAnew(name: string): Promise<Place | undefined> {
    const [found] = list(fields(await ask(outside.geocoding, '/v1/search', { name, count: '1', language: 'zh', format: 'json' })).results)
    const { latitude, longitude } = fields(found)
    const at = coordinates(latitude, longitude)
    return at && { name: joined(firstText(found, 'admin1'), firstText(found, 'name')) || name, at }
  }

  /** Finds a place by its name, where nobody has told its coordinates. */
  async function searched(place: Place): Promise<Place> {
    try {
      // The service knows places by one plain name.
      for (const name of new Set([place.name, townIn(place.name)])) {
        const found = await search(name)
        if (found) return found
      }
      return place
    } catch (error) {
      console.warn('[weather] place not found:', error)
      return place
    }
  }

  async function locate({ locationMode, manualLocationName, manualLatitude, manualLongitude }: LocationSettings): Promise<Place> {
    const at = manualLatitude && manualLongitude ? coordinates(manualLatitude, manualLongitude) : undefined
    if (locationMode === 'manual' && (at || manualLocationName)) {
      const place = { name: manualLocationName || '手动位置', at }
      return at ? place : searched(place)
    }
    const answer = await getIpLocationInfo()
    if (!answer.success) return { ...(await searched({ name: '中国' })), isGuess: true }
    const { region, latitude, longitude, ip } = answer.data
    const city = known(answer.data.city)
    const place = { name: joined(known(region), city) || known(ip) || '网络定位', at: coordinates(latitude, longitude) }
    return place.at ? place : searched(place)
  }

  /** Never fails: a report also says when the weather could not be had. */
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

/** `深圳` of `广东省 深圳市 南山区`. */
const townIn = (name: string) => /([^省区\s·]+)市/.exec(name)?.[1] ?? name

const joined = (...names: string[]) => names.filter(Boolean).join(' · ')
/** Leaves out the words by which services say that they do not know. */
const known = (value: string) => (['unknown', '未知'].includes(text(value)) ? '' : text(value))
