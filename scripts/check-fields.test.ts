import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findDeadFields } from './check-fields'

test('a field that would show something else than what is saved is found', () => {
  // With `#` for the dollar sign, which stands for code in a text like this one.
  const dead = [
    '<input type="radio" ?checked=#{key === answer} @change=#{choose}>',
    '<option value=#{value} ?selected=#{live(value === chosen)}>',
    '<input aria-label="#{first}" .value=#{name}\n @input=#{({ target }) => { name = live(target.value) }}>',
    '<input .value=#{live(name)}>',
  ]
  const alive = [
    '<input type="radio" value=#{key} .checked=#{live(key === answer)} @change=#{choose}>',
    '<option .selected=#{live(value === chosen)}>#{value}</option>',
    '<textarea .value=#{live(name)} @input=#{({ target }) => { name = target.value }}></textarea>',
    '<input type="number" .value=#{asTyped ? live(shown) : shown} @input=#{follow}>',
    '<input name="code" .defaultValue=#{code}>',
  ]
  const found = findDeadFields(['html`', ...dead, ...alive, '`'].join('\n').replaceAll('#{', '$' + '{'))
  assert.deepEqual(
    found.map(({ line }) => line),
    [2, 3, 4, 6],
  )
})
