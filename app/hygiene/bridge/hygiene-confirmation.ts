import { contextBridge } from 'electron'
import { asker } from '../../desktop/bridge/isolated/ask'
import type { HygieneConfirmationBridge } from '../shared/channels'

const bridge: HygieneConfirmationBridge = {
  context: asker('hygiene-confirmation-context'),
  ready: asker('hygiene-confirmation-ready'),
  'save-participation': asker('hygiene-confirmation-save-participation'),
  submit: asker('hygiene-confirmation-submit'),
  dismiss: asker('hygiene-confirmation-dismiss'),
}

contextBridge.exposeInMainWorld('hygieneConfirmation', bridge)
