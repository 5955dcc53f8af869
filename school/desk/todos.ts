import { html, nothing } from 'lit-html'
import { icon } from '../../app/page-kit/icons'
import { addTab, desk, school } from './kit'
import type { DeskClass } from './state'

type Item = DeskClass['todos'][number]

/** The to-do that is being changed. */
let changing: { id: number; classId: number } | undefined

addTab({
  group: '班级',
  title: '待办',
  view({ id: classId, todos }) {
    const item = todos.find(({ id }) => changing?.id === id && changing.classId === classId)
    const submit = (event: SubmitEvent) => {
      event.preventDefault()
      const form = event.target as HTMLFormElement
      const given = new FormData(form)
      const minutes = Number(given.get('minutes'))
      const todo = {
        title: String(given.get('title')),
        content: String(given.get('content')),
        displayUntil: minutes ? new Date(Date.now() + minutes * 60_000).toISOString() : undefined,
        feedbackRequired: given.has('feedbackRequired'),
        enableTTS: given.has('enableTTS'),
      }
      if (item) school.todos.change(item.id, todo, classId)
      else school.todos.add(todo, classId)
      changing = undefined
      form.reset()
    }
    return html`
      <form @submit=${submit}>
        <input class="input" name="title" aria-label="标题" placeholder="要做的事" required .value=${item?.title ?? ''} />
        <textarea class="input" name="content" rows="2" aria-label="说明" placeholder="说明（可不填）" .value=${item?.content ?? ''}></textarea>
        <div class="row">
          <select class="input" name="minutes" aria-label="显示到">
            <option value="">${item?.displayUntil ? '时间不变' : '一直显示'}</option>
            <option value="1">显示 1 分钟</option>
            <option value="60">显示 1 小时</option>
          </select>
          ${check('feedbackRequired', '请班级反馈', item?.feedbackRequired)} ${check('enableTTS', '朗读', item?.enableTTS)}
          <span class="grow"></span>
          ${item ? html`<button type="button" class="button quiet" @click=${() => choose()}>取消</button>` : nothing}
          <button class="button">${item ? '保存' : '添加待办'}</button>
        </div>
      </form>
      <ul class="rows">
        ${todos.map((todo) => row(todo, classId))}
      </ul>
    `
  },
})

const choose = (id?: number, classId = 0) => {
  changing = id === undefined ? undefined : { id, classId }
  desk.draw()
}

const check = (name: string, label: string, checked = false) => html`
  <label class="check switch"><input type="checkbox" name=${name} .checked=${checked} /><span>${label}</span></label>
`

function row({ id, title, content, status, feedbackRequired, feedbackStatus }: Item, classId: number) {
  const open = status === 'active'
  const feedback = feedbackStatus ? html`<span class="pill">班级已收到</span>` : html`<span class="pill warn">等待反馈</span>`
  return html`
    <li class=${open ? '' : 'done'}>
      <div class="grow"><b>${title}</b>${content ? html`<p>${content}</p>` : nothing}</div>
      ${feedbackRequired ? feedback : nothing}
      ${open ? html`<button class="button quiet" @click=${() => school.todos.finish(id, classId)}>完成</button>` : html`<span class="pill faint">已完成</span>`}
      <button class="button quiet icon-only" aria-label="修改“${title}”" @click=${() => choose(id, classId)}>${icon('edit')}</button>
      <button class="button quiet icon-only" aria-label="删除“${title}”" @click=${() => school.todos.remove(id, classId)}>${icon('trash')}</button>
    </li>
  `
}
