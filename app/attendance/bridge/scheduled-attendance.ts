import { contextBridge } from 'electron'
import { asker, hearer } from '../../desktop/bridge/isolated/ask'
import type { AttendanceConfirmationBridge } from '../shared/confirmation-channels'

const bridge: AttendanceConfirmationBridge = {
  context: asker('attendance-confirmation-context'),
  ready: asker('attendance-confirmation-ready'),
  interact: asker('attendance-confirmation-interact'),
  draft: asker('attendance-confirmation-draft'),
  submit: asker('attendance-confirmation-submit'),
  dismiss: asker('attendance-confirmation-dismiss'),
  selectSession: asker('attendance-confirmation-select-session'),
  onComplete: hearer('attendance-confirmation-complete'),
  onChanged: hearer('attendance-confirmation-changed'),
}

contextBridge.exposeInMainWorld('attendanceConfirmation', bridge)
