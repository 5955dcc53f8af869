import { refuse } from '../../../desktop/shared/outcome'
import { recordName } from '../../shared/papers'
import { call, currentScope } from './bridge'
import { encode, onePhoto } from './photo'
import { photographNow } from './pictures'
import { updateProgress } from './progress'
import { calledNow } from './roster'
import { isCapturing, know, page, say, session } from './state'
import { beginWord, teachersWord } from './teachers-word'
import type { Owner, Source, Way } from './way'
import { wayNow } from './ways'

/** Brings a photo to the disk, under the name of its pupil. */
export async function keepPhoto(photo: OffscreenCanvas, source: Source, ownerBy: (way: Way) => Promise<Owner | undefined>): Promise<void> {
  const { id: sessionId = '' } = session() ?? {}
  const way = wayNow()
  await onePhoto(async () => {
    const owner = await ownerBy(way)
    if (!owner) return
    const image = await encode(photo)
    const scope = currentScope()
    const paper = await call('enqueue', { image, sessionId, classId: page.context?.classId, ...owner })
    if (currentScope() !== scope) return
    way.taken(photo, source, paper.student)
    // The next paper may be somebody else's.
    beginWord()
    if (!paper.reused) know({ newest: paper.student?.id ?? '' })
    const name = recordName(paper, calledNow())
    if (paper.reused) say(`${name} · 已拍过`, '这份作业已拍过，请换下一份')
    else say(`${name} · 已拍照`, `${name} 已收取 ✓，请取走作业`, { taken: paper.student ? name : undefined })
    // The photo is safe, whether or not the progress can be read.
    await updateProgress().catch((error) => console.warn('[papers] no progress:', error))
  })
}

/** Photographs at a press, without waiting for the sheet to lie still. */
export async function shootByHand(): Promise<void> {
  // A double press.
  if (page.isSending || page.isActing) return
  const photo = photographNow()
  if (!isCapturing()) refuse('请先启动连续收卷')
  const word = teachersWord()
  await keepPhoto(photo, 'press', (way) => way.owner(photo, 'press', word))
}
