/*
 * Shows the class's cadres as cards, each with a role, a name and a scope. `followClassData` is
 * given the callbacks that draw the page: `begin` for the heading and a loading note, `showCadres`
 * for an answer, and a message for a failure. Cards and messages are rendered into the same
 * element, so each replaces the other.
 */
import { html, render } from 'lit-html'
import { type AboutPupils, followClassData, type OwnClass, readAboutPupils, write } from '../../../class-data/kit/class-tool'
import { refuse } from '../../../desktop/shared/outcome'
import { text } from '../../../desktop/shared/read'
import { element } from '../../../page-kit/element'
import type { IconName } from '../../../page-kit/icons'
import { insteadOfContent } from '../../../page-kit/instead-of-content'
import { jointedName } from '../../../page-kit/jointed-name'
import { type CadreRecord, cadreRecords } from '../../shared/class-posts'

/**
 * Serves both for a class without cadres and for a page without a class.
 */
const NONE = '当前班级还没有设置班干部。'

followClassData({
  modules: ['cadres', 'students'],
  read: readAboutPupils('cadres'),
  begin,
  show: showCadres,
  fail: (message) => showMessage(message, 'offline'),
  withoutClass: NONE,
  failed: '加载班干部失败',
})

function begin({ className, schoolName }: OwnClass): void {
  write({ 'school-name': `学校：${schoolName || '待同步'}`, 'class-name': `班级：${className || '待同步'}` })
  showMessage('正在加载班干部数据...')
}

function showCadres(answer: AboutPupils): void {
  if (!answer.success) refuse(text(answer.message))
  // `answer.called` goes along so that the records carry the pupils' names as the class uses them.
  const cadres = cadreRecords(answer, answer.called)
  if (cadres.length) renderCadres(cadres)
  else showMessage(NONE)
}

function renderCadres(cadres: readonly CadreRecord[]): void {
  const card = ({ role, student, scope }: CadreRecord) =>
    html`<li class="card"><span class="pill">${role}</span><b>${jointedName(student)}</b><p>${scope}</p></li>`
  render(html`<ul>${cadres.map(card)}</ul>`, element('cadres'))
}

function showMessage(message: string, icon: IconName = 'people'): void {
  render(insteadOfContent(icon, message), element('cadres'))
}
