import { fields, list, number } from '../../desktop/shared/read'
import { colour } from './colours'

export const BIG_TEXT_PRESETS: readonly string[] = [
  '入班即静',
  '入座即读',
  '课前准备',
  '抬头听讲',
  '专心学习',
  '静心自习',
  '独立思考',
  '认真书写',
  '轻声交流',
  '按时交作业',
  '保持整洁',
  '放学排队',
]

const LONGEST = 160

/** A slogan across the wallpaper. */
export type DynamicDesktopBigText = {
  presets: string[]
  text: string
  fontSize: number
  color: string
  backgroundMode: 'none' | 'custom'
  backgroundColor: string
}

export function normalizeBigText(raw: unknown): DynamicDesktopBigText {
  const { presets, text, fontSize, color, backgroundMode, backgroundColor } = fields(raw)
  const size = number(fontSize)
  return {
    presets: BIG_TEXT_PRESETS.filter((preset) => list(presets).includes(preset)),
    text: typeof text === 'string' ? shorten(text.replace(/\r\n?/g, '\n')).trim() : '',
    fontSize: size >= 32 && size <= 240 ? Math.round(size) : 144,
    color: colour(color),
    backgroundMode: backgroundMode === 'custom' ? 'custom' : 'none',
    backgroundColor: colour(backgroundColor, '#123960'),
  }
}

export function bigTextDisplayText(bigText: DynamicDesktopBigText): string {
  return [...bigText.presets, bigText.text].filter(Boolean).join('\n')
}

/** Shortens a text by whole characters: half an emoji would show as a box. */
function shorten(text: string): string {
  return text.length > LONGEST ? [...text.slice(0, 2 * LONGEST)].slice(0, LONGEST).join('') : text
}
