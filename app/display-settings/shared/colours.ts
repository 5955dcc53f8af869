import { between, number, text } from '../../desktop/shared/read'

/** `#rrggbb`, in lower case. */
export function colour(value: unknown, fallback = '#ffffff'): string {
  const given = text(value).toLowerCase()
  return /^#[0-9a-f]{6}$/.test(given) ? given : fallback
}

/** A whole percent. */
export function opacity(value: unknown): number {
  const percent = number(value)
  return Number.isFinite(percent) ? between(Math.round(percent), 0, 100) : 90
}
