import { html, nothing } from 'lit-html'
import { addTab, school } from './kit'

const ATTENDANCE = { morning: '上午', afternoon: '下午', evening: '晚自习' }
const SOURCES = { manual_all: '全班到齐', manual_exceptions: '登记了异常', timeout_default: '无人操作，默认全勤' }
const HYGIENE = { morning: '早间', noon: '午间', evening: '晚间' }

const nameOf = (names: Record<string, string>, word: string) => names[word] ?? word

addTab({
  group: '同学',
  title: '到时确认',
  view: ({ id: classId, attendanceConfirmation, hygieneConfirmation }) => html`
    <p class="faint">教室在“设置中心 › 考勤与卫生”里定好的时间提问。删掉一次确认，教室可以重新登记。</p>
    <ul class="rows">
      ${attendanceConfirmation.map(
        ({ id, date, session, source, summary }) => html`<li>
          <span class="grow"><b>${date} ${nameOf(ATTENDANCE, session)}考勤</b> ${nameOf(SOURCES, source)}：出勤 ${summary.present} 人，迟到 ${summary.late} 人，请假 ${summary.leave} 人，缺勤 ${summary.absent} 人</span>
          <button class="button quiet" @click=${() => school.attendanceConfirmation.forget(id, classId)}>删掉</button>
        </li>`,
      )}
      ${hygieneConfirmation.map(({ id, date, sessionType, students }) => {
        const absent = students.filter(({ participation }) => participation === 'not_done').map(({ name }) => name)
        return html`<li>
          <span class="grow"><b>${date} ${nameOf(HYGIENE, sessionType)}打扫</b> 已完成${absent.length ? html`，未参与：${absent.join('、')}` : nothing}</span>
          <button class="button quiet" @click=${() => school.hygieneConfirmation.forget(id, classId)}>删掉</button>
        </li>`
      })}
    </ul>
    ${attendanceConfirmation.length + hygieneConfirmation.length ? nothing : html`<p class="faint">今天还没有确认过。</p>`}
  `,
})
