import { html, nothing, render } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { failure, type Outcome, orThrow } from '../../../desktop/shared/outcome'
import { fields } from '../../../desktop/shared/read'
import { chooseByKey } from '../../../page-kit/arrow-keys'
import { ask, textForPeople } from '../../../page-kit/channels'
import { askText } from '../../../page-kit/dialogs'
import { element } from '../../../page-kit/element'
import { icon } from '../../../page-kit/icons'
import {
  buildPhraseLabel,
  CATEGORIES,
  type Category,
  DEFAULT_PHRASE_TEXTS,
  DEFAULT_PHRASES,
  LONGEST_PHRASE,
  MOST_CUSTOM_PHRASES,
  normalizePhrase,
  type Phrase,
} from '../../shared/phrases'

const DEFAULT_PHRASE_OVERRIDE_KEY = 'tavrel_contact_teacher_default_phrase_overrides'
const HINT = '点击任意快捷语可直接填入右侧文字消息。'
const HINT_CUSTOM = '老师可以在这里补充自己常用的提醒语，新增后会保存在这台桌面客户端。'
const EMPTY = '请先输入快捷语内容。'
const EXISTS = '这条快捷语已经存在了。'

interface PhraseListNeeds {
  /** What is being written. */
  message: () => string
  write: (text: string) => void
  say: (text: string, tone: 'success' | 'error') => void
}

/** What pupils often have to say, to be chosen instead of typed. */
export function createPhraseList({ message, write, say }: PhraseListNeeds) {
  const place = element('phrases')
  let custom: readonly string[] = []
  let overrides = readOverrides()
  let category: Category = 'all'
  let draft = ''

  const defaults = () => DEFAULT_PHRASES.map((phrase) => ({ ...phrase, text: normalizePhrase(overrides[phrase.key]) || phrase.text }))

  async function load() {
    const stored = await ask('get-contact-teacher-custom-phrases').catch((): Outcome => failure(''))
    if (stored.success && 'data' in stored) custom = stored.data
    else say('读取自定义快捷语失败，已使用默认快捷语。', 'error')
    draw()
  }

  /** Stores the phrases of the class, and shows them as they are stored. */
  async function persistCustomPhrases(phrases: readonly string[], done: string, failed: string): Promise<boolean> {
    try {
      custom = orThrow(await ask('save-contact-teacher-custom-phrases', phrases)).data
      say(done, 'success')
      return true
    } catch (error) {
      say(textForPeople(error) || failed, 'error')
      return false
    } finally {
      draw()
    }
  }

  async function add() {
    const phrase = normalizePhrase(draft)
    const input = element('add').querySelector('input')
    if (!phrase) say(EMPTY, 'error')
    else if (custom.length >= MOST_CUSTOM_PHRASES) return
    else if (DEFAULT_PHRASE_TEXTS.includes(phrase) || custom.includes(phrase)) {
      say(EXISTS, 'error')
      input?.select()
      return
    } else if (await persistCustomPhrases([...custom, phrase], '自定义快捷语已保存到本机。', '保存快捷语失败，请重试。')) {
      draft = ''
      show('custom')
      place.scrollTop = place.scrollHeight
    }
    input?.focus()
  }

  async function edit({ key, text }: Phrase) {
    const answer = await askText('编辑常用语', { value: text, longest: LONGEST_PHRASE })
    if (answer === null) return
    const phrase = normalizePhrase(answer)
    if (!phrase) return say(EMPTY, 'error')
    // A built-in phrase may get its original words back.
    const others = key
      ? [
          ...defaults()
            .filter((other) => other.key !== key)
            .map((other) => other.text),
          ...custom,
        ]
      : DEFAULT_PHRASE_TEXTS
    if (others.includes(phrase) || (!key && phrase !== text && custom.includes(phrase))) return say(EXISTS, 'error')
    if (key) {
      overrides = { ...overrides, [key]: phrase }
      if (!storeOverrides(overrides)) return say('编辑常用语失败，请重试。', 'error')
      say('常用语已更新。', 'success')
    } else {
      const changed = custom.map((other) => (other === text ? phrase : other))
      if (!(await persistCustomPhrases(changed, '常用语已更新。', '编辑常用语失败，请重试。'))) return
      show('custom')
    }
    if (message() === text) write(phrase)
    draw()
  }

  function remove({ text }: Phrase) {
    const left = custom.filter((other) => other !== text)
    return persistCustomPhrases(left, '已删除自定义快捷语。', '删除快捷语失败，请重试。')
  }

  function show(next: Category) {
    category = next
    draw()
  }

  function drawPhrase(phrase: Phrase) {
    const { key, text, category } = phrase
    return html`<li>
      <button type="button" class="phrase" aria-pressed=${text === message().trim()} title=${text} @click=${() => write(text)}>
        <b>${buildPhraseLabel(text)}</b><small>${CATEGORIES[category]}</small>
      </button>
      <button type="button" class="window-button" aria-label="编辑${text}" title="编辑" @click=${() => edit(phrase)}>${icon('edit')}</button>
      ${
        key
          ? nothing
          : html`<button type="button" class="window-button" aria-label="删除${text}" title="删除" @click=${() => remove(phrase)}>${icon('trash')}</button>`
      }
    </li>`
  }

  function draw() {
    const all = [...defaults(), ...custom.map((text): Phrase => ({ key: '', text, category: 'custom' }))]
    const shown = all.filter((phrase) => category === 'all' || phrase.category === category)
    const isFull = custom.length >= MOST_CUSTOM_PHRASES
    element('hint').textContent = category === 'custom' ? HINT_CUSTOM : HINT
    render(shown.length ? shown.map(drawPhrase) : html`<li class="empty">${icon('message')}<b>还没有可用的快捷语</b></li>`, place)
    render(
      html`<input class="input" aria-label="新的快捷语" autocomplete="off" maxlength=${LONGEST_PHRASE} ?disabled=${isFull} .value=${live(draft)}
          placeholder="输入新的快捷语，例如：老师，请尽快回教室。"
          @input=${({ target }: Event) => {
            draft = (target as HTMLInputElement).value
          }}>
        <span class="numbers">${custom.length} / ${MOST_CUSTOM_PHRASES}</span>
        <button class="button soft" ?disabled=${isFull}>新增</button>`,
      element('add'),
    )
    render(
      Object.entries(CATEGORIES).map(
        ([key, label]) =>
          html`<button type="button" role="tab" aria-controls="phrases" aria-selected=${key === category} tabindex=${key === category ? 0 : -1} @click=${() => show(key as Category)}>${label}</button>`,
      ),
      element('categories'),
    )
  }

  /** Leaves nothing of a phrase that was begun. */
  function forget() {
    draft = ''
    draw()
  }

  element('categories').addEventListener('keydown', chooseByKey)
  element('add').addEventListener('submit', (event) => {
    event.preventDefault()
    void add()
  })
  return { load, draw, forget }
}

/** The built-in phrases that the classes of this PC have put into words of their own. */
function readOverrides(): Readonly<Record<string, unknown>> {
  try {
    return fields(JSON.parse(localStorage.getItem(DEFAULT_PHRASE_OVERRIDE_KEY) ?? '{}'))
  } catch {
    return {}
  }
}

function storeOverrides(overrides: Readonly<Record<string, unknown>>): boolean {
  try {
    localStorage.setItem(DEFAULT_PHRASE_OVERRIDE_KEY, JSON.stringify(overrides))
    return true
  } catch {
    return false
  }
}
