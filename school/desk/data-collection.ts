import { html } from 'lit-html'
import { addTab, school } from './kit'

const QUESTIONS = {
  text: { type: 'text' },
  number: { type: 'number' },
  radio: { type: 'radio', options: ['是', '否'] },
}

addTab({
  group: '同学',
  title: '数据收集',
  view({ id: classId, dataCollection: { tasks, answers } }) {
    const send = (event: SubmitEvent) => {
      event.preventDefault()
      const form = event.target as HTMLFormElement
      const given = new FormData(form)
      const label = String(given.get('title'))
      const question = QUESTIONS[given.get('type') as keyof typeof QUESTIONS]
      school.dataCollection.send({ title: label, fields: [{ id: 'answer', label, required: true, ...question }] }, classId)
      form.reset()
    }
    return html`
      <form @submit=${send}>
        <div class="row">
          <input class="input" name="title" aria-label="问题" placeholder="想问全班的一个问题" required />
          <select class="input" name="type" aria-label="怎么回答">
            <option value="radio">是或否</option>
            <option value="text">文字</option>
            <option value="number">数字</option>
          </select>
          <button class="button">推送到教室</button>
        </div>
      </form>
      <p class="faint">教室里不会弹出窗口：同学们在主窗口的“班级工具 › 数据收集”里填写。</p>
      <ul class="rows">
        ${tasks.map(({ id, title, fields }) => {
          const own = answers.filter(({ taskId }) => taskId === id)
          const words = (data: object) => fields.map((field) => (data as Record<string, unknown>)[field.id] ?? '—').join('；')
          return html`<li>
            <div class="grow"><b>${title}</b>
              <p>${own.length ? own.map(({ name, data }) => html`${name}：${words(data)}<br>`) : '还没有人填写'}</p></div>
            <button class="button quiet" @click=${() => school.dataCollection.finish(id, classId)}>结束</button>
          </li>`
        })}
      </ul>
    `
  },
})
