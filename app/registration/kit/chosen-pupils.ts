import { html } from 'lit-html'
import type { StudentPicker } from '../../class-data/kit/student-picker'
import { calledAmong } from '../../class-data/shared/pupils'

/**
 * Names those whom the next press registers, in the order in which they were chosen: whoever comes first may still be there from before,
 * when the school did not take them. It stands in a `.chosen`, on one line.
 */
export function chosenPupils({ chosen, pupils }: Pick<StudentPicker, 'chosen' | 'pupils'>, nobody = '请在左边点选学生') {
  if (!chosen.length) return nobody
  return html`已选${chosen.length}人：<b>${chosen.map(calledAmong(pupils)).join('、')}</b>`
}
