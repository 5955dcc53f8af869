import { contextBridge } from 'electron'
import { asker, hearer } from '../../desktop/bridge/isolated/ask'
import type { QuizPresentationBridge } from '../shared/channels'

const bridge: QuizPresentationBridge = {
  action: asker('wireless-quiz-presentation'),
  onState: hearer('wireless-quiz-presentation-state'),
}

contextBridge.exposeInMainWorld('quizPresentation', bridge)
