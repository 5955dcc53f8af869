import { html } from 'lit-html'
import { ANSWERS } from '../model-answers'
import { addTab, choices, school } from './kit'

addTab({
  group: '课堂',
  title: 'AI 模型',
  view: ({ models }) => html`
    <h3>学校的模型怎样回答</h3>
    <div class="tabs">${choices(ANSWERS, models, (chosen) => void school.models.answer(chosen))}</div>
    <p class="faint">
      从下一个问题开始：教室主窗口里“课堂应用 › AI助手”的提问，和课堂题目里的“AI解题”。助手的回答一个词一个词地出现，“按要求”“代码框”和“大白话”在那里没有区别。
    </p>
  `,
})
