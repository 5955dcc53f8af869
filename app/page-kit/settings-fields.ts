import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { chooseByKey } from './arrow-keys'
import type { SettingsForm } from './settings-panel'

// What a panel of the settings centre is made of, so that all of them look and work alike.

type KeysOf<Values, Type> = { [Key in keyof Values]: Values[Key] extends Type ? Key : never }[keyof Values] & string

export interface Field {
  label: string
  /** What it does, in a short sentence. */
  help?: string
  /** What else is good to know, for those who read on. */
  more?: string
  /** Where its name in the record is not its name on the page. */
  id?: string
  disabled?: boolean
}

/** A name at the left, and at the right what is set. */
export const row = (field: Field, control: unknown) => html`<div class="setting">${words(field)}${control}</div>`

const words = ({ label, help, more, id }: Field) => html`
  <div>
    <label id="${id}-label" for=${id ?? nothing}>${label}</label>
    ${help ? html`<p>${help}</p>` : nothing}
    ${more ? html`<p>${more}</p>` : nothing}
  </div>`

/** One out of a few, all in sight. */
export function choice<Values extends object, Key extends KeysOf<Values, string>>(
  form: SettingsForm<Values>,
  key: Key,
  field: Field & { options: Readonly<Record<Values[Key] & string, string>> },
): TemplateResult {
  const id = field.id ?? key
  const button = ([value, label]: [string, string]) => {
    const chosen = form.values[key] === value
    return html`<button role="radio" aria-checked=${chosen} tabindex=${chosen ? 0 : -1} ?disabled=${field.disabled}
      @click=${() => edit(form, key, value)}>${label}</button>`
  }
  return row(
    { ...field, id },
    html`<div id=${id} class="tabs" role="radiogroup" aria-labelledby="${id}-label" @keydown=${chooseByKey}>${Object.entries<string>(field.options).map(button)}</div>`,
  )
}

/** On or off. */
export function toggle<Values extends object>(form: SettingsForm<Values>, key: KeysOf<Values, boolean>, field: Field): TemplateResult {
  const id = field.id ?? key
  const change = ({ target }: Event) => edit(form, key, (target as HTMLInputElement).checked)
  return row(
    { ...field, id },
    html`<span class="check switch">
      <span aria-hidden="true">${form.values[key] ? '开启' : '关闭'}</span>
      <input id=${id} type="checkbox" role="switch" .checked=${live(form.values[key] as boolean)} ?disabled=${field.disabled} @change=${change}>
    </span>`,
  )
}

type TextField = Field & { placeholder?: string; longest?: number }

/** One line of text. */
export function textEntry<Values extends object>(
  form: SettingsForm<Values>,
  key: KeysOf<Values, string>,
  field: TextField,
): TemplateResult {
  const id = field.id ?? key
  return row(
    { ...field, id },
    html`<input id=${id} class="input" autocomplete="off" maxlength=${field.longest ?? 200} placeholder=${field.placeholder ?? ''}
      .value=${live(form.values[key] as string)} ?disabled=${field.disabled} @input=${typeInto(form, key)}>`,
  )
}

/** Many lines, over the whole width. */
export function linesEntry<Values extends object>(
  form: SettingsForm<Values>,
  key: KeysOf<Values, string>,
  field: TextField,
): TemplateResult {
  const id = field.id ?? key
  return html`
    <div class="setting lines">
      ${words({ ...field, id })}
      <textarea id=${id} class="input" rows="5" maxlength=${field.longest ?? 20_000} placeholder=${field.placeholder ?? ''}
        .value=${live(form.values[key] as string)} ?disabled=${field.disabled} @input=${typeInto(form, key)}></textarea>
    </div>`
}

/** Puts the form, and nothing else, back to how the client comes. */
export const restoreDefaults = <Values extends object>(form: SettingsForm<Values>, defaults: Values) => html`
  <button class="button quiet" ?disabled=${form.busy}
    @click=${() => form.edit(defaults, '已恢复当前分类的默认配置，保存后生效。')}>恢复当前默认</button>`

const typeInto =
  <Values extends object>(form: SettingsForm<Values>, key: keyof Values) =>
  ({ target }: Event) =>
    edit(form, key, (target as HTMLInputElement).value)

function edit<Values extends object>(form: SettingsForm<Values>, key: keyof Values, value: unknown): void {
  const changes: Partial<Values> = {}
  changes[key] = value as Values[keyof Values]
  form.edit(changes)
}
