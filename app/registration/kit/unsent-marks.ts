import type { StudentPicker } from '../../class-data/kit/student-picker'
import { fields, list, text } from '../../desktop/shared/read'
import { ask, tell } from '../../page-kit/channels'
import { showToast } from '../../page-kit/dialogs'
import { everyMinute } from '../../page-kit/every-minute'
import { CHOICE_LEFT_MS } from '../../page-kit/when-left'
import type { KeptForm } from '../shared/channels'

/** What a form lets people choose beside the pupils: only what everybody may see, never a code. */
export interface FormChoices<Choices> {
  read: () => Choices
  /** Gets back what `read` said when the page was left. The form is drawn afterwards. */
  take: (kept: Choices) => void
}

/**
 * Keeps what is marked on this page and has not been sent, for when somebody comes back from another tool: only what everybody
 * may see, never a code. Returns a function to call whenever the marks may have changed, with null when there is nothing to send.
 * `take` gets back what was kept, once for each class.
 */
export function createUnsentMarks({
  lasts,
  take,
}: {
  /** How long after the page was left, in milliseconds. */
  lasts: number
  take: (marks: unknown) => void
}): (classId: string, marks: unknown) => void {
  // The name is read now: when the page sends its last message, its frame may show another page already.
  const page = location.pathname.split('/').pop() ?? ''
  let own = ''
  let isBack = false
  let latest: unknown = null
  let told = 'null'

  async function recall(classId: string): Promise<void> {
    const kept = await ask('read-unsent-marks', { page, classId }).catch((error) => console.warn('[unsent-marks]', error))
    if (classId !== own) return
    isBack = true
    told = JSON.stringify(kept?.marks ?? null)
    if (kept?.marks) take(kept.marks)
    else keep()
  }

  function keep(): void {
    const said = JSON.stringify(latest)
    if (!isBack || said === told) return
    told = said
    say()
  }

  const say = () => tell('keep-unsent-marks', { page, classId: own, marks: latest, lasts })
  /** Lets the time of the marks begin anew as long as the page is there. */
  const sayAgain = () => isBack && latest !== null && say()
  everyMinute(sayAgain)
  window.addEventListener('pagehide', sayAgain)

  return (classId, marks) => {
    latest = marks
    if (classId === own) return keep()
    own = classId
    isBack = false
    if (classId) void recall(classId)
  }
}

/**
 * Keeps a form together for ten minutes after its page was left: the pupils, of whom the school may know already, and what
 * else was chosen. Returns a function to call at each change. Where the page was left while the form was being sent, only
 * those come back whom the school does not have.
 */
export function keepForm<Choices>(
  picker: Pick<StudentPicker, 'classId' | 'pupils' | 'chosen' | 'unconfirmed' | 'choose'>,
  choices?: FormChoices<Choices>,
): (isSending: boolean) => void {
  const keep = createUnsentMarks({
    lasts: CHOICE_LEFT_MS,
    take(kept) {
      const { chosen, unconfirmed, choices: others, isSending } = fields(kept)
      if (isSending) return showToast('刚才提交的名单还在登记中，请勿重复提交', { milliseconds: 8000 })
      const known = (ids: unknown) => picker.pupils.filter(({ id }) => list(ids).map(text).includes(id))
      choices?.take(others as Choices)
      picker.choose([...known(chosen), ...picker.chosen], known(unconfirmed))
    },
  })
  return (isSending) => {
    // Before the class list is there, nobody can be chosen.
    if (!picker.pupils.length) return
    const idsOf = (pupils: StudentPicker['chosen']) => pupils.map(({ id }) => id)
    const [chosen, unconfirmed] = [idsOf(picker.chosen), idsOf(picker.unconfirmed)]
    keep(picker.classId, { chosen, unconfirmed, choices: choices?.read(), isSending } satisfies KeptForm)
  }
}
