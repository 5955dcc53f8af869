/*
 * Puts a `pushedQuestionAI` object on the page's window, each member of it made for one fixed
 * channel name, so that the page needs no Electron of its own.
 */
import { contextBridge } from 'electron'
import { asker, hearer } from '../../desktop/bridge/isolated/ask'
import type { PushedQuestionAiBridge } from '../shared/channels'

const bridge: PushedQuestionAiBridge = {
  read: asker('pushed-question-ai-read'),
  models: asker('pushed-question-ai-models'),
  solve: asker('pushed-question-ai-solve'),
  adopt: asker('pushed-question-ai-adopt'),
  onUpdate: hearer('pushed-question-ai-updated'),
  typesetter: asker('get-typesetter-url'),
}

contextBridge.exposeInMainWorld('pushedQuestionAI', bridge)
