import { failure } from '../../../desktop/shared/outcome'
import { ask, listen, tell, textForPeople } from '../../../page-kit/channels'
import { showToast } from '../../../page-kit/dialogs'
import { element } from '../../../page-kit/element'
import { showError } from '../../../page-kit/error-line'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { WORDS_LEFT_MS, whenLeft } from '../../../page-kit/when-left'
import { drawWindowHead } from '../../../page-kit/window-head'
import type { DataCollectionField, DataCollectionPush } from '../../shared/collection'
import { createCollectionForm } from '../collection-form'

const SUCCESS_MS = 2000

const form = createCollectionForm(element('questions'), 'window')
const nameBox = element('name') as HTMLInputElement
const button = element('submit') as HTMLButtonElement
let shown: DataCollectionPush | undefined

const close = () => tell('close-data-collection-window')
const say = (words: string, milliseconds?: number) => showError(element('fault'), words, milliseconds)

listen('load-data-collection', (push) => {
  takeNoPress()
  shown = push
  const { title, description, fields } = push.task
  document.title = title || '信息收集'
  drawWindowHead({ close })
  element('description').textContent = description
  element('description').hidden = !description
  begin(fields)
})
drawWindowHead({ close })
whenLeft(
  WORDS_LEFT_MS,
  () => shown && begin(shown.task.fields),
  () => button.disabled,
)
element('submission').onsubmit = (event) => {
  event.preventDefault()
  void submit()
}

/** Whoever comes now enters a name too. */
function begin(fields: readonly DataCollectionField[]) {
  form.show(fields)
  nameBox.value = ''
}

async function submit() {
  if (button.disabled || !shown) return
  const { task, classInfo } = shown
  const studentName = nameBox.value.trim()
  if (!studentName) {
    say('请输入学生姓名')
    return nameBox.focus()
  }
  const { responseData, missing } = form.answers()
  if (missing.length) return say('请填写所有必填项(*)')
  if (!classInfo.id) return say('班级信息丢失')

  button.disabled = true
  button.textContent = '提交中...'
  const answer = await ask('submit-data-collection', {
    taskId: task.id,
    classId: classInfo.id,
    studentName,
    seatNumber: '',
    responseData,
  }).catch((error) => failure(textForPeople(error)))
  button.textContent = '提交'
  // Until the window has gone, the answers must not be sent once more.
  button.disabled = answer.success && shown.task === task
  if (!answer.success) return say(`❌ 提交失败：${answer.message || '未知错误'}`, 4000)
  showToast('✔️ 提交成功！', { milliseconds: SUCCESS_MS })
  // Another form may have come meanwhile.
  setTimeout(() => {
    if (shown?.task === task) close()
  }, SUCCESS_MS)
}
