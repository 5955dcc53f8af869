/** Up to which of the weather service's codes each word holds. */
const SKIES: readonly (readonly [upTo: number, word: string])[] = [
  [0, '晴'],
  [3, '多云'],
  [48, '雾'],
  [67, '雨'],
  [77, '雪'],
  [82, '阵雨'],
  [86, '阵雪'],
  [99, '雷雨'],
]

/** `多云 21°C`. Without a code nothing is said of the sky. */
export function weatherText(code: number | null, temperature: number): string {
  const sky = code === null ? undefined : SKIES.find(([upTo]) => code <= upTo)
  return `${sky ? `${sky[1]} ` : ''}${Math.round(temperature) + 0}°C`
}
