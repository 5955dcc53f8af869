import { between, number } from '../../app/desktop/shared/read'
import type { Ground } from '../ground'

declare module '../ground' {
  interface Features {
    weather: ReturnType<typeof weather>
  }
}

const PLACES = [
  { city: '深圳', region: '广东省', latitude: 22.54, longitude: 114.06 },
  { city: '北京', region: '北京市', latitude: 39.9, longitude: 116.4 },
  { city: '哈尔滨', region: '黑龙江省', latitude: 45.75, longitude: 126.65 },
]

/**
 * Services outside of the school that the client asks: where its PC is, and the weather there. They take faults as all
 * routes do: `school.fail('/outside/ip', { status: 429, headers: { 'Retry-After': '60' } })`. Their addresses:
 *
 * - `DESKTOP_BROADCAST_IP_LOCATION_URL`, `desktopRuntime.ipLocationUrl`: answers a GET with the caller's place, in GBK
 * - `DESKTOP_BROADCAST_IP_LOCATION_FALLBACK_URL`, `desktopRuntime.ipLocationFallbackUrl`: the second one, in UTF-8
 * - `DESKTOP_BROADCAST_GEOCODING_URL`, `desktopRuntime.geocodingUrl`: where `/v1/search` follows
 * - `DESKTOP_BROADCAST_WEATHER_URL`, `desktopRuntime.weatherUrl`: where `/v1/forecast` follows
 */
export function weather({ origin, environment, openRoutes, changed }: Ground) {
  const sky = { temperature_2m: 21.5, weather_code: 2, wind_speed_10m: 8.2 }
  let [place] = PLACES as [(typeof PLACES)[number]]

  environment(() => ({
    DESKTOP_BROADCAST_IP_LOCATION_URL: `${origin()}/outside/ip`,
    DESKTOP_BROADCAST_IP_LOCATION_FALLBACK_URL: `${origin()}/outside/other-ip`,
    DESKTOP_BROADCAST_GEOCODING_URL: `${origin()}/outside/geocoding`,
    DESKTOP_BROADCAST_WEATHER_URL: `${origin()}/outside/weather`,
  }))

  openRoutes({
    'GET /outside/ip': () => {
      const { city, region } = place
      const reply = { ip: '203.0.113.8', pro: region, city: `${city}市`, addr: `${region}${city}市 教育网` }
      return { headers: { 'Content-Type': 'application/json; charset=GBK' }, body: toGbk(JSON.stringify(reply)) }
    },
    'GET /outside/other-ip': () => ({
      body: { ip: '203.0.113.8', country_name: 'China', ...place, org: 'CERNET', timezone: 'Asia/Shanghai' },
    }),
    // Knows one place by its plain name, and neither "广东省 · 深圳市" nor "深圳市".
    'GET /outside/geocoding/v1/search': ({ query }) => {
      const found = PLACES.find(({ city }) => city === query.get('name'))
      if (!found) return { body: { generationtime_ms: 0.3 } }
      const { city: name, region: admin1, latitude, longitude } = found
      return { body: { results: [{ id: 1, name, admin1, country: '中国', latitude, longitude }] } }
    },
    'GET /outside/weather/v1/forecast': ({ query }) => {
      const [latitude, longitude] = [number(query.get('latitude')), number(query.get('longitude'))]
      if (between(latitude, -90, 90) !== latitude || between(longitude, -180, 180) !== longitude)
        return { status: 400, body: { error: true, reason: 'Latitude and longitude must be given' } }
      const wanted = query.get('current')?.split(',') ?? []
      return { body: { latitude, longitude, current: Object.fromEntries(Object.entries(sky).filter(([name]) => wanted.includes(name))) } }
    },
  })

  return {
    onDesk: () => ({ sky, city: place.city, cities: PLACES.map(({ city }) => city) }),
    /** The client asks again when it is time, not at once. */
    change(changes: Partial<typeof sky>) {
      Object.assign(sky, changes)
      changed()
    },
    /** Where the classroom's PC is. */
    move(city: string) {
      const found = PLACES.find((other) => other.city === city)
      if (!found) throw new Error(`不知道${city}在哪里`)
      place = found
      changed()
    },
  }
}

/** Node.js reads this encoding and does not write it. */
function toGbk(text: string) {
  const decoder = new TextDecoder('gbk')
  const codes = new Map<string, number[]>()
  for (let high = 0x81; high <= 0xfe; high++) {
    for (let low = 0x40; low <= 0xfe; low++) codes.set(decoder.decode(Uint8Array.of(high, low)), [high, low])
  }
  return Uint8Array.from([...text].flatMap((character) => codes.get(character) ?? character.charCodeAt(0)))
}
