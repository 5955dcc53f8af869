import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { WEEKDAYS } from '../../desktop/shared/china-time'
import { between } from '../../desktop/shared/read'
import { chooseByKey } from '../../page-kit/arrow-keys'
import { clauses } from '../../page-kit/clauses'
import { icon } from '../../page-kit/icons'
import { timeOfDay } from '../../page-kit/time-of-day'
import type { StatusText } from '../shared/status-text'
import type { SettingsForm } from './settings-panel'

// What a panel of the settings centre is made of, so that all of them look and work alike.

type KeysOf<Values, Type> = { [Key in keyof Values]: Values[Key] extends Type ? Key : never }[keyof Values] & string

export interface Field {
  label: string
  /** What the field does, in a short sentence. */
  help?: string
  /** What else is good to know, for those who read on. */
  more?: string
  /** The control's id on the page, where that is not the field's name in the record. */
  id?: string
  disabled?: boolean
}

/** A name at the left, and at the right what is set. */
export const row = (field: Field, control: unknown) => html`<div class="setting">${words(field)}${control}</div>`

/** How things are, where nothing can be set. */
export const statusLines = (lines: Readonly<Record<string, StatusText>>) =>
  html`<dl>${Object.entries(lines).map(([label, value]) => {
    const { text, tone } = typeof value === 'string' ? { text: value, tone: nothing } : value
    return html`<div class="setting"><dt>${label}</dt><dd data-tone=${tone}>${text}</dd></div>`
  })}</dl>`

const words = ({ label, help, more, id }: Field) => html`
  <div>
    <label id="${id}-label" for=${id ?? nothing}>${label}</label>
    ${help ? html`<p>${clauses(help)}</p>` : nothing}
    ${more ? html`<p>${clauses(more)}</p>` : nothing}
  </div>`

/** Numbers are given in pairs: as names of a record they would lose their order. */
type Options<Value> = Readonly<Record<Value & string, string>> | readonly (readonly [value: Value, label: string])[]

/** A choice of one out of a few, all in sight. */
export function choice<Values extends object, Key extends KeysOf<Values, string | number>>(
  form: SettingsForm<Values>,
  key: Key,
  field: Field & { options: Options<Values[Key]> },
): TemplateResult {
  const id = field.id ?? key
  const options: readonly (readonly [unknown, string])[] = Array.isArray(field.options)
    ? field.options
    : Object.entries<string>(field.options as Record<string, string>)
  const chosen = options.findIndex(([value]) => form.values[key] === value)
  const button = ([value, label]: readonly [unknown, string], index: number) =>
    // An older record may hold none of these values; the keyboard must reach the buttons all the same.
    html`<button role="radio" aria-checked=${index === chosen} tabindex=${index === Math.max(0, chosen) ? 0 : -1} ?disabled=${field.disabled}
      @click=${() => edit(form, key, value)}>${label}</button>`
  return row(
    { ...field, id },
    html`<div id=${id} class="tabs" role="radiogroup" aria-labelledby="${id}-label" @keydown=${chooseByKey}>${options.map(button)}</div>`,
  )
}

/** On or off. */
export const toggle = <Values extends object>(form: SettingsForm<Values>, key: KeysOf<Values, boolean>, field: Field): TemplateResult =>
  onOff({ ...field, id: field.id ?? key }, form.values[key] as boolean, (on) => edit(form, key, on))

/** On or off, for what works at once. */
export function onOff(field: Field, isOn: boolean, change: (on: boolean) => void): TemplateResult {
  return row(
    field,
    html`<span class="check switch">
      <span aria-hidden="true">${isOn ? '开启' : '关闭'}</span>
      <input id=${field.id} type="checkbox" role="switch" .checked=${live(isOn)} ?disabled=${field.disabled}
        @change=${({ target }: Event) => change((target as HTMLInputElement).checked)}>
    </span>`,
  )
}

type TextField = Field & { placeholder?: string; longest?: number; rows?: number }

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
      <textarea id=${id} class="input" rows=${field.rows ?? 5} maxlength=${field.longest ?? 20_000} placeholder=${field.placeholder ?? ''}
        .value=${live(form.values[key] as string)} ?disabled=${field.disabled} @input=${typeInto(form, key)}></textarea>
    </div>`
}

/** A choice of one out of many, in a list that opens. */
export function selection<Values extends object, Key extends KeysOf<Values, string>>(
  form: SettingsForm<Values>,
  key: Key,
  field: Field & { options: Readonly<Record<string, string>> },
): TemplateResult {
  const id = field.id ?? key
  const option = ([value, label]: [string, string]) =>
    html`<option value=${value} .selected=${live(value === form.values[key])}>${label}</option>`
  return row(
    { ...field, id },
    html`<select id=${id} class="input" ?disabled=${field.disabled} @change=${typeInto(form, key)}>${Object.entries(field.options).map(option)}</select>`,
  )
}

interface NumberField extends Field {
  least: number
  most: number
  step?: number
  /** Buttons below the number, for the values that are wanted most. */
  presets?: readonly number[]
  unit?: string
  /** Keeps what is typed, even when it is no number or beyond the limits: the save has to tell people so. Otherwise the limits are kept. */
  asTyped?: boolean
}

/** A number that fingers can set without a keyboard. */
export function numberEntry<Values extends object>(
  form: SettingsForm<Values>,
  key: KeysOf<Values, number>,
  field: NumberField,
): TemplateResult {
  const { least, most, step = 1, disabled, presets = [], unit = '', asTyped } = field
  const id = field.id ?? key
  const value = form.values[key] as number
  const shown = Number.isNaN(value) ? '' : String(value)
  const set = (wanted: number) => edit(form, key, between(wanted || least, least, most))
  const type = ({ target }: Event) => {
    const input = target as HTMLInputElement
    const wanted = Math.round(input.valueAsNumber)
    input.value = String(value)
    if (!Number.isNaN(wanted)) set(wanted)
  }
  /** Takes only what is within the limits: anything else may get there with the next key. */
  const followTyping = ({ target }: Event) => {
    const typed = (target as HTMLInputElement).valueAsNumber
    if (asTyped || isWithin(typed, field)) edit(form, key, typed)
  }
  return row(
    { ...field, id },
    html`<span class="number-entry"><span class="stepper">
      <button class="button soft icon-only" aria-label="减少${field.label}" ?disabled=${disabled || value <= least} @click=${() => set(value - step)}>−</button>
      <input id=${id} class="input" type="number" min=${least} max=${most} .value=${asTyped ? live(shown) : shown} ?disabled=${disabled}
        @input=${followTyping} @change=${asTyped ? null : type}>
      <button class="button soft icon-only" aria-label="增加${field.label}" ?disabled=${disabled || value >= most} @click=${() => set(value + step)}>＋</button>
    </span>${
      presets.length
        ? html`<span class="tabs" role="group" aria-labelledby="${id}-label">${presets.map(
            (preset) =>
              html`<button aria-pressed=${preset === value} ?disabled=${disabled} @click=${() => set(preset)}>${preset}${unit}</button>`,
          )}</span>`
        : nothing
    }</span>`,
  )
}

/** Whether a whole number within its limits was entered. */
export const isWithin = (value: number, { least, most }: { least: number; most: number }) =>
  Number.isInteger(value) && value >= least && value <= most

/** A time of day, `HH:MM`. */
export const timeEntry = <Values extends object>(form: SettingsForm<Values>, key: KeysOf<Values, string>, field: Field): TemplateResult =>
  row(
    field,
    timeOfDay(form.values[key] as string, (time) => edit(form, key, time), field),
  )

interface DaysField extends Field {
  /** The plan that the days belong to is off. They can be chosen all the same. */
  isOff?: boolean
}

/** Any days of the week, from 1 = Monday to 7 = Sunday. */
export function weekdayEntry<Values extends object>(
  form: SettingsForm<Values>,
  key: KeysOf<Values, number[]>,
  field: DaysField,
): TemplateResult {
  const id = field.id ?? key
  const chosen = form.values[key] as number[]
  return row(
    { ...field, id },
    weekdays(chosen, (days) => edit(form, key, days), { ...field, id }),
  )
}

/** The buttons for weekdays alone, where the days are not a value of the form by themselves. */
export const weekdays = (chosen: readonly number[], change: (days: number[]) => void, { id, label, disabled, isOff }: DaysField) => html`
  <div id=${id ?? nothing} class="weekdays ${isOff ? 'off' : ''}" role="group" aria-label=${label}>
    ${WEEKDAYS.map((name, index) => {
      const day = index + 1
      const others = chosen.filter((other) => other !== day)
      return html`<button aria-pressed=${chosen.includes(day)} ?disabled=${disabled}
        @click=${() => change(chosen.includes(day) ? others : [...others, day].sort())}>${name}</button>`
    })}
  </div>`

/** What few people need, behind one line. */
export const unfolding = (label: string, content: unknown) =>
  html`<details class="unfolding" @toggle=${showUnfolded}><summary>${icon('down')}${label}</summary>${content}</details>`

/** Scrolls to what has unfolded, which would be out of sight at the lower end. */
const showUnfolded = ({ target }: Event) => (target as HTMLDetailsElement).open && (target as HTMLElement).scrollIntoView()

/** A button that puts the client's defaults into the form. They are stored with the next save. */
export const restoreDefaults = <Values extends object>(form: SettingsForm<Values>, defaults: Values) => html`
  <button class="button quiet" ?disabled=${form.busy}
    @click=${() => form.edit(defaults, '已恢复当前分类的默认配置，保存后生效。')}>恢复当前默认</button>`

/** The form of a record that is itself one of another form's values. */
export function nestedForm<Values extends object, Key extends keyof Values>(form: SettingsForm<Values>, key: Key) {
  type Inner = NonNullable<Values[Key]> & object
  const inner: SettingsForm<Inner> = Object.create(form, {
    values: { get: () => form.values[key] ?? {} },
    stored: { get: () => form.stored[key] ?? {} },
    edit: {
      value: (changes: Partial<Inner>, said?: string) => form.edit({ [key]: { ...inner.values, ...changes } } as Partial<Values>, said),
    },
  })
  return inner
}

const typeInto =
  <Values extends object>(form: SettingsForm<Values>, key: keyof Values) =>
  ({ target }: Event) =>
    edit(form, key, (target as HTMLInputElement).value)

function edit<Values extends object>(form: SettingsForm<Values>, key: keyof Values, value: unknown): void {
  const changes: Partial<Values> = {}
  changes[key] = value as Values[keyof Values]
  form.edit(changes)
}
