import { fields, firstPresent, firstText, isFields, list, text } from '../../desktop/shared/read'
import type { PaperGradingModelOption } from './channels'

const READS_TEXT_ONLY = /^glm-4\.5(?:-(?:air|airx|x|flash))?$/
const READS_IMAGES = /^(?:gpt-5\.4(?:-\d{4}-\d{2}-\d{2})?|glm-4\.5v)$/
/** Names who offers a model. */
const REFERENCE = /^(?:personal|platform):[1-9]\d{0,19}$/

/** Whether a model of the school's list, or one of that name, can read images; null where nobody knows. */
export function modelImageSupport(model: unknown): boolean | null {
  const name = (text(model) || firstText(model, 'id')).toLowerCase().replace(/^.*\//, '')
  if (READS_TEXT_ONLY.test(name)) return false
  const said = firstPresent(model, 'supportsImages', 'supportsVision')
  if (typeof said === 'boolean') return said
  const modalities = list(firstPresent(model, 'inputModalities') ?? fields(fields(model).architecture).input_modalities)
  if (modalities.length) return modalities.includes('image')
  return READS_IMAGES.test(name) || null
}

/** What a page means by a model: its id, and who offers it where the id alone does not say so. */
export function selectedModel(value: unknown): { model: string; providerRef?: string } {
  const given = text(value)
  const bar = given.indexOf('|')
  const providerRef = given.slice(0, Math.max(0, bar))
  return REFERENCE.test(providerRef) ? { model: given.slice(bar + 1), providerRef } : { model: given }
}

/** The models that the school offers, each once. */
export function modelOptions(catalogue: unknown): PaperGradingModelOption[] {
  const options = new Map<string, PaperGradingModelOption>()
  for (const provider of list(catalogue)) {
    const reference = firstText(provider, 'providerRef')
    for (const entry of list(fields(provider).models)) {
      const id = text(entry) || firstText(entry, 'id')
      const value = REFERENCE.test(reference) ? `${reference}|${id}` : id
      if (!id || (isFields(entry) && entry.enabled === false) || options.has(value)) continue
      options.set(value, {
        id,
        provider: firstText(provider, 'display_name', 'displayName', 'provider_name', 'providerName'),
        imageSupported: modelImageSupport(entry),
        ...(value !== id && { value, source: firstText(provider, 'source') }),
      })
    }
  }
  return [...options.values()]
}
