import { basename } from 'node:path'
import { pathToFileURL } from 'node:url'
import { dialog, type OpenDialogOptions } from 'electron'
import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import { askingOf, type PersonCounter } from './person-counter'

const TITLE = '人数清点识别测试'

/** Shows whoever sets the camera up whom the counting program finds, and whom it does not. */
export function createPersonCountTest({ channels, senders, openPage, placement }: Core, counter: PersonCounter): void {
  const window = createFeatureWindow(() =>
    openPage({
      page: 'person-count-test',
      options: { ...placement.fitBusinessWindowOptions({ width: 1500, height: 980, minWidth: 960, minHeight: 640 }), title: TITLE },
    }),
  )
  const test = senders.page('person-count-test')

  channels.hear('open-person-count-test', senders.page('settings'), () => void window.open())
  channels.answer('local-person-count-run-inference', test, (request, speaker) => counter.count(request, askingOf(speaker)))
  channels.answer('person-count-select-video', test, async (_nothing, { window: asking }) => {
    const question: OpenDialogOptions = {
      title: '选择视频',
      buttonLabel: '选择',
      properties: ['openFile'],
      filters: [{ name: '视频', extensions: ['mp4', 'webm', 'mkv', 'mov', 'avi'] }],
    }
    const { filePaths } = await (asking ? dialog.showOpenDialog(asking, question) : dialog.showOpenDialog(question))
    const [filePath] = filePaths
    return filePath ? { filePath, fileName: basename(filePath), fileUrl: pathToFileURL(filePath).href } : null
  })
}
