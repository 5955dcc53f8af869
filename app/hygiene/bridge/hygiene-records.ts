import { contextBridge } from 'electron'
import { asker } from '../../desktop/bridge/isolated/ask'
import type { HygieneRecordsBridge } from '../shared/channels'

const bridge: HygieneRecordsBridge = {
  read: asker('hygiene-records-read'),
  save: asker('hygiene-records-save'),
}

contextBridge.exposeInMainWorld('hygieneRecords', bridge)
