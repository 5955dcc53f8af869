import { html, render } from 'lit-html'
import { failure } from '../../../desktop/shared/outcome'
import { ask, textForPeople } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { findPreferredVisionModel, type ModelGroup } from '../../shared/ai-models'

const LAST_MODEL = 'lastSelectedModel'

/** The models that the school offers, and the one that answers. */
export function createModelChoice(changed: () => void) {
  const select = element('model') as HTMLSelectElement
  let active = ''
  let newest = 0
  let hasFailed = false
  const values = () => [...select.options].map(({ value }) => value).filter(Boolean)

  /** `remember`: somebody has chosen it. */
  function take(model: string, remember: boolean): boolean {
    if (!model || !values().includes(model)) return false
    select.value = active = model
    if (remember) {
      try {
        localStorage.setItem(LAST_MODEL, model)
      } catch (error) {
        console.warn('保存模型选择失败:', error)
      }
    }
    changed()
    return true
  }

  const say = (text: string) => render(html`<option value="">${text}</option>`, select)

  function fill(groups: readonly ModelGroup[]): void {
    const entries = groups.map(
      ({ label, models }) => html`
        <optgroup label=${label}>
          ${models.map(({ id, label, isConfigured }) => {
            return html`<option value=${id} class=${isConfigured === undefined ? '' : isConfigured ? 'configured' : 'not-configured'}>${label}</option>`
          })}
        </optgroup>`,
    )
    render(groups.length ? entries : html`<option value="">无可用模型 - 请在管理后台配置 AI 供应商</option>`, select)
    const [first = ''] = values()
    take(localStorage.getItem(LAST_MODEL) ?? '', false) || take(first, false)
  }

  /** Reads the school's list of models. Returns what went wrong, if anything. */
  async function load(): Promise<string> {
    const ticket = ++newest
    hasFailed = false
    say('正在加载模型列表...')
    const answer = await ask('get-ai-models').catch((error) => failure(`加载失败 - ${textForPeople(error) || '请检查网络连接'}`))
    if (ticket !== newest) return ''
    hasFailed = !answer.success
    if (answer.success) fill(answer.groups)
    else say(answer.message)
    return answer.success ? '' : answer.message
  }

  say('加载中...')
  select.onchange = () => take(select.value, true)
  // A list that could not be read is read again when somebody opens it: the school may be back.
  select.onpointerdown = () => void (hasFailed && load())

  return {
    load,
    active: () => active,
    switchToModel: (model: string) => take(model, true),
    forPictures: () => findPreferredVisionModel(values()),
  }
}
