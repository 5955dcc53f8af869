/*
 * Gives the page a `questionDisplay` object on its window, with members that ask, tell or hear,
 * each on a channel named here.
 */
import { contextBridge } from 'electron'
import { asker, hearer, teller } from '../../desktop/bridge/isolated/ask'
import type { QuestionDisplayBridge } from '../shared/channels'

const bridge: QuestionDisplayBridge = {
  read: asker('read-question-display'),
  control: asker('control-question-display'),
  picture: asker('question-display-picture'),
  ai: asker('pushed-question-ai-open'),
  close: teller('close-question-display'),
  minimize: teller('minimize-question-display'),
  onUpdate: hearer('dynamic-desktop-question-updated'),
  onTopCovered: hearer('question-top-covered'),
  typesetter: asker('get-typesetter-url'),
}

// Electron copies and freezes the object here, so its members must be complete before.
contextBridge.exposeInMainWorld('questionDisplay', bridge)
