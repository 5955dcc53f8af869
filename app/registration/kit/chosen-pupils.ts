import { html } from 'lit-html'
import type { StudentPicker } from '../../class-data/kit/student-picker'
import { calledAmong } from '../../class-data/shared/pupils'

type Chosen = Pick<StudentPicker, 'chosen' | 'pupils'>

export const chosenNames = ({ chosen, pupils }: Chosen) => chosen.map(calledAmong(pupils)).join('、')

/**
 * Names those whom the next press registers, in the order in which they were chosen: whoever comes first may still be there from before,
 * when the school did not take them. It stands in a `.chosen`, on one line.
 */
export function chosenPupils(picker: Chosen, nobody = '请在左边点选学生') {
  const { length } = picker.chosen
  return length ? html`已选${length}人：<b>${chosenNames(picker)}</b>` : nobody
}
