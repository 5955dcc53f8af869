import type { Clock } from '../../desktop/main/clock'
import { text } from '../../desktop/shared/read'
import { shortened } from '../../desktop/shared/shortened'
import type { ReceivedFile } from '../../media/shared/channels'
import { messageFile } from '../../media/shared/message-file'
import {
  type BroadcastMessage,
  getPopupDurationSeconds,
  type ImageGroupEntry,
  isImageFile,
  isLocalRecurringMessage,
  isMedia,
  printOptionsOf,
  wordsOf,
} from '../shared/broadcast-message'

/** Pictures join one group while each comes within this time of the one before. */
const IMAGE_BUFFER_DELAY = 1500

/** The one way of a message to the screen, for what people send and for the reminders of this PC. */
export function createDisplayIntake({
  clock,
  isQuiting,
  fileAddress,
  enrichTeacherDisplayData,
  showStudentPointsReward,
  fetchFile,
  enqueue,
  showBroadcastWindow,
}: {
  clock: Clock
  isQuiting: () => boolean
  /**
   * The address at which a picture, a sound or a file can be opened, from the one that the school names; empty when it may not be
   * opened.
   */
  fileAddress: (given: string) => string
  /** Completes the name and the picture of a teacher. */
  enrichTeacherDisplayData: (message: BroadcastMessage) => BroadcastMessage
  /** True when the message was a reward, which has a window of its own. */
  showStudentPointsReward: (message: BroadcastMessage) => boolean
  /** Has a file fetched in the background. */
  fetchFile: (file: ReceivedFile) => void
  enqueue: (message: BroadcastMessage) => void
  showBroadcastWindow: (message: BroadcastMessage) => unknown
}) {
  let pictures: BroadcastMessage[] = []
  let cancelFlush = () => {}

  function bufferImageMessage(message: BroadcastMessage) {
    pictures.push(message)
    cancelFlush()
    cancelFlush = clock.after(IMAGE_BUFFER_DELAY, flushBroadcastImages)
  }

  function takePictures() {
    cancelFlush()
    const taken = pictures
    pictures = []
    return taken
  }

  function flushBroadcastImages() {
    const message = inOne(takePictures())
    if (message) display(message)
  }

  function display(message: BroadcastMessage) {
    const shown = message.type === 'file' ? prepareFile(message) : message
    if (isLocalRecurringMessage(shown)) showBroadcastWindow(shown)
    else enqueue(shown)
  }

  /** Fills in words and addresses such that pages can show and open them as they are. */
  function withContent(message: BroadcastMessage): BroadcastMessage {
    const { type, content, mediaUrl, textDescription, senderAvatar, imageGroup } = message
    const words = wordsOf(message)
    return {
      ...message,
      content: isMedia(type) ? fileAddress(content) || fileAddress(mediaUrl) : words,
      message: words,
      textDescription: textDescription || (type.startsWith('image') ? words : ''),
      senderAvatar: fileAddress(senderAvatar),
      imageGroup: imageGroup.map((picture) => ({ ...picture, url: fileAddress(picture.url) })),
    }
  }

  /** Has the message's file fetched. A message whose file cannot be had says why instead. */
  function prepareFile(message: BroadcastMessage): BroadcastMessage {
    const { content: url, contentError, fileName } = message
    if (contentError) return message
    if (!/^https?:/i.test(url)) return { ...message, contentError: '文件地址无效' }
    if (!isPictureToPrint(message)) fetchFile({ file: messageFile(message.id, url), url, fileName, printOptions: printOptionsOf(message) })
    return message
  }

  /**
   * Has pictures that are to be printed fetched as they come: the PC may be switched off before they have joined a group, whose
   * pictures are shown but not fetched.
   */
  function printPictures(message: BroadcastMessage): void {
    const printOptions = printOptionsOf(message)
    const all = isImageFile(message) ? [pictureOf(message)] : message.imageGroup
    for (const [before, { url, fileName }] of all.entries()) {
      const file = messageFile(message.id, url, before)
      if (/^https?:/i.test(url)) fetchFile({ file, url, fileName, printOptions })
    }
  }

  return {
    processMessageData(received: BroadcastMessage): void {
      const message = enrichTeacherDisplayData(withContent(shortened(received)))
      if (!isQuiting() && showStudentPointsReward(message)) return
      const [first] = pictures
      const isPicture = isImageFile(message)
      if (isPictureToPrint(message)) printPictures(message)
      // What was sent first comes to the screen first.
      if (first && !(isPicture && canBatchBroadcastImages(first, message))) flushBroadcastImages()
      if (isPicture) bufferImageMessage(message)
      else display(message)
    },

    /** The pictures that people sent and that wait for others to join them, as they would be shown now. */
    waitingPictures: () => [inOne(pictures)].flatMap((message) => (message && !isLocalRecurringMessage(message) ? message : [])),

    /** Forgets the pictures that wait. */
    clear: () => void takePictures(),
  }
}

const isPictureToPrint = (message: BroadcastMessage) =>
  (isImageFile(message) || message.type === 'image_group') && printOptionsOf(message).enablePrinting

const pictureOf = ({ content, fileName, fileSize, fileType }: BroadcastMessage): ImageGroupEntry => ({
  url: content,
  fileName,
  fileSize,
  fileType,
})

/** One group holds what one sender sent in one go, to be shown in one way. */
function canBatchBroadcastImages(first: BroadcastMessage, next: BroadcastMessage): boolean {
  const groupOf = (message: BroadcastMessage) =>
    JSON.stringify([
      text(message.senderAccountId),
      text(message.classId),
      message.displayMode,
      isLocalRecurringMessage(message),
      message.expiresAt ?? null,
      getPopupDurationSeconds(message),
      printOptionsOf(message),
    ])
  const alone = (message: BroadcastMessage) => !text(message.senderAccountId) || message.needsConfirmation
  return !alone(first) && !alone(next) && groupOf(first) === groupOf(next)
}

function inOne(pictures: readonly BroadcastMessage[]): BroadcastMessage | undefined {
  const [first] = pictures
  if (!first || (pictures.length === 1 && first.type === 'file')) return first
  const imageGroup = pictures.map(pictureOf)
  return { ...first, type: 'image_group', imageGroup, totalImages: imageGroup.length }
}
