import { createHash } from 'node:crypto'
import type { Core } from '../../desktop/main/core'
import { fromTopFrame } from '../../desktop/main/senders'
import { text } from '../../desktop/shared/read'
import { PAPER_PICTURE, paperView } from '../shared/teacher-paper'
import type { CreateFullWindow } from './presentation'
import type { FetchedPicture, FetchPicture } from './school-pictures'
import type { TeacherPaperCache } from './teacher-paper-cache'

export interface TeacherPaperWindowNeeds {
  paper: TeacherPaperCache
  fetchPicture: FetchPicture
  createFullWindow: CreateFullWindow
  /** Whether pupils' work on a question can be graded here. */
  canGrade: () => boolean
}

/** The window through which a teacher goes through a whole paper with the class. */
export function createTeacherPaperWindow(
  { openPage, channels, senders }: Pick<Core, 'openPage' | 'channels' | 'senders'>,
  { paper, fetchPicture, createFullWindow, canGrade }: TeacherPaperWindowNeeds,
) {
  const { current, open, close, isSeen, startedAt } = createFullWindow((options) =>
    openPage({ page: 'teacher-paper', uninvited: true, options: { ...options, title: '整卷课堂' } }),
  )

  /** A picture of the paper, if it is the very one that the paper names. */
  async function picture(place: unknown): Promise<FetchedPicture | undefined> {
    const [address, paperId, digest] = PAPER_PICTURE.exec(text(place)) ?? []
    const before = paper.read()
    if (!address || !before || text(before.paperId) !== paperId) return undefined
    const fetched = await fetchPicture(address)
    const isGenuine = fetched && createHash('sha256').update(fetched.given).digest('hex') === digest
    return isGenuine && paper.read()?.sessionId === before.sessionId ? fetched : undefined
  }

  const itself = fromTopFrame(current)
  const refusal = 'Unsupported paper reader'
  channels.answer(
    'read-teacher-paper',
    itself,
    () => {
      const held = paper.read()
      return held ? { ...paperView(held), canGrade: canGrade() } : null
    },
    refusal,
  )
  channels.answer('teacher-paper-image', itself, async (place) => (await picture(place))?.url ?? null, refusal)
  channels.hear('open-teacher-paper', senders.page('daily-question', 'quiz-tabs', 'quiz-full'), () => void open({ show: true }))
  channels.hear('close-teacher-paper', itself, close)

  return { open, close, isSeen, startedAt, picture }
}

export type TeacherPaperWindow = ReturnType<typeof createTeacherPaperWindow>
