import { fields, first, firstText, list, text } from '../../desktop/shared/read'

/** A model that a teacher can choose. */
export interface ModelEntry {
  id: string
  label: string
  /** Whether its provider has a key; not known of a provider that names no models. */
  isConfigured?: boolean
}

/** The models of one provider. */
export interface ModelGroup {
  label: string
  models: ModelEntry[]
}

/** The school's list of its providers. */
export function readProviders(providers: readonly unknown[]): ModelGroup[] {
  const groups = providers.map((provider): ModelGroup => {
    const name = firstText(provider, 'provider_name')
    const label = firstText(provider, 'display_name') || name
    const { has_key: isConfigured, models } = fields(provider)
    const offered = list(models)
    if (!offered.length) {
      return {
        label: label || NAMELESS,
        models: [{ id: name ? `__${name}_default__` : 'default-model', label: `${label || NAMELESS} (默认)` }],
      }
    }
    return { label: label || NAMELESS, models: offered.flatMap((model) => readModel(model, isConfigured === true)) }
  })
  return groups.filter(({ models }) => models.length)
}

const NAMELESS = '未命名供应商'
/** The teacher's own choice of a model, kept at the school. */
const PERSONAL = '__personal_default__'

function readModel(model: unknown, isConfigured: boolean): ModelEntry[] {
  if (fields(model).enabled === false) return []
  const id = text(model) || firstText(model, 'id', 'value', 'name')
  if (!id) return []
  const label = id === PERSONAL ? '✓ 默认模型 (使用您的 API Key)' : text(first(model, 'name', 'display_name')) || id
  return [{ id, label: isConfigured ? label : `⚠ ${label} (未配置API Key)`, isConfigured }]
}

/** How the names of models begin that read pictures. */
const VISION_MODELS = [
  'glm-4v',
  'qwen-vl-max',
  'qwen-vl-plus',
  'gpt-4o',
  'gpt-4-vision-preview',
  'gpt-5',
  'claude-3',
  'gemini-pro-vision',
  'gemini-1.5-pro',
]
const PREFERRED = ['glm-4v', 'qwen-vl-max', 'gpt-4o', 'gpt-4o-mini', 'gpt-5', 'claude-3', 'gemini-1.5-pro']

const begins = (model: string, name: string) => model.toLowerCase().startsWith(name)

export const isVisionModel = (model: string): boolean => VISION_MODELS.some((name) => begins(model, name))

/** The best of some models for a picture; empty where none reads any. */
export function findPreferredVisionModel(models: readonly string[]): string {
  for (const name of PREFERRED) {
    const found = models.find((model) => begins(model, name))
    if (found) return found
  }
  return models.find(isVisionModel) ?? ''
}

export const readsDocuments = (model: string): boolean => ['gpt-', 'moonshot', 'glm-4', 'kimi'].some((name) => model.includes(name))
