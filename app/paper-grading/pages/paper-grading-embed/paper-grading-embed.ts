import { hearShell, tellShell } from '../../../dashboard/kit/shell-messages'
import { element } from '../../../page-kit/element'

// This page is seen only while the grading page does not lie over it.

hearShell('paper-grading-host-status', ({ mode }) => {
  element('state').textContent = mode === 'popup' ? '作业页面已在独立窗口打开，可返回主界面继续。' : '正在打开作业批改与收集…'
})
element('embed').onclick = () => tellShell('paper-grading-embed-request')
