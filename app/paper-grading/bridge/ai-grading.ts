import { contextBridge } from 'electron'
import { asker, hearer } from '../../desktop/bridge/isolated/ask'
import { noteUse } from '../../desktop/bridge/isolated/note-use'
import type { PaperGradingBridge } from '../shared/channels'

const bridge: PaperGradingBridge = {
  requests: {
    scope: asker('paper-grading-scope'),
    context: asker('paper-grading-context'),
    source: asker('paper-grading-source'),
    external: asker('paper-grading-external'),
    task: asker('paper-grading-task'),
    models: asker('paper-grading-models'),
    start: asker('paper-grading-start'),
    enqueue: asker('paper-grading-enqueue'),
    'seat-action': asker('paper-grading-seat-action'),
    pause: asker('paper-grading-pause'),
    finish: asker('paper-grading-finish'),
    progress: asker('paper-grading-progress'),
    identify: asker('paper-grading-identify'),
    recognize: asker('paper-grading-recognize'),
    records: asker('paper-grading-records'),
    detail: asker('paper-grading-detail'),
    submit: asker('paper-grading-submit'),
    grade: asker('paper-grading-grade'),
    review: asker('paper-grading-review'),
    'save-record': asker('paper-grading-save-record'),
    'cloud-sync': asker('paper-grading-cloud-sync'),
    presentation: asker('paper-grading-presentation'),
  },
  cameraLock: asker('get-camera-preference'),
  typesetter: asker('get-typesetter-url'),
  onOpen: hearer('paper-grading-open'),
  onHostState: hearer('paper-grading-host-state'),
  onHidden: hearer('paper-grading-host-hidden'),
  onStateChanged: hearer('paper-grading-state-changed'),
}

contextBridge.exposeInMainWorld('paperGrading', bridge)
// The page may lie over the main window's own, so that whoever works in it keeps the main window open.
noteUse()
