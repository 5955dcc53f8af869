import { html, nothing } from 'lit-html'
import { unsafeSVG } from 'lit-html/directives/unsafe-svg.js'
import { paperMarksSvg } from '../../app/paper-grading/shared/paper-marks-model'
import { statusLabel } from '../../app/paper-grading/shared/papers'
import type { GRADINGS as Gradings } from '../features/paper-grading'
import { addTab, choices, school } from './kit'
import type { DeskClass } from './state'

const GRADINGS: Record<keyof typeof Gradings, string> = {
  good: '批得很好',
  unsure: '拿不准',
  beyond: '分数超出满分',
  refuses: '不收图片',
  busy: '忙不过来',
  silent: '没有回答',
}

addTab({
  group: '课堂',
  title: '作业批改',
  view: ({ id, paperGrading: { way, papers } }) => html`
    <div class="row">
      <button class="button" @click=${() => school.paperGrading.remind(id)}>提醒班级收作业</button>
      <span class="faint">教室电脑会弹出收作业页面（Windows）。</span>
    </div>
    <h3>学校的模型怎样批改</h3>
    <div class="tabs">${choices(GRADINGS, way, (chosen) => void school.paperGrading.judge(chosen))}</div>
    <h3>交上来的作业</h3>
    ${papers.length ? papers.map((paper) => drawPaper(paper, id)) : html`<p class="faint">还没有作业。教室里拍下并保存的作业会到这里。</p>`}
  `,
})

type Paper = DeskClass['paperGrading']['papers'][number]

const drawPaper = ({ id, name, title, maxScore, status, score, feedback, marks, isReviewed, isPublished }: Paper, classId: number) => html`
  <form class="card paper" @submit=${(event: SubmitEvent) => review(event, id, classId)}>
    <figure>
      <img src="/desk-papers/${classId}/${id}" alt="${name}的作业" loading="lazy" />
      <svg viewBox="0 0 1000 1000" preserveAspectRatio="none">${unsafeSVG(paperMarksSvg(marks))}</svg>
    </figure>
    <div>
      <b>${name}</b> <span class="faint">${title} · ${isReviewed ? '已复核' : statusLabel(status)}</span>
      <div class="row">
        <label class="field"><span>分数（满分 ${maxScore}）</span>
          <input class="input" name="score" type="number" min="0" max=${maxScore} step="0.5" required .defaultValue=${String(score ?? '')} />
        </label>
      </div>
      <label class="field"><span>评语</span><textarea class="input" name="feedback" rows="3" .defaultValue=${feedback}></textarea></label>
      <div class="row">
        <button class="button">保存复核</button>
        ${isPublished ? nothing : html`<button type="button" class="button soft" @click=${() => school.paperGrading.publish(id, classId)}>发布给家长</button>`}
      </div>
    </div>
  </form>
`

function review(event: SubmitEvent, id: number, classId: number): void {
  event.preventDefault()
  const form = new FormData(event.target as HTMLFormElement)
  void school.paperGrading.review(id, { score: Number(form.get('score')), feedback: String(form.get('feedback')) }, classId)
}
