import { setting } from '../../desktop/shared/setting'
import { normalizePhrases } from './phrases'

/** What the classes of this PC have added to the phrases. */
export const customPhrases = setting('contactTeacherCustomPhrases', normalizePhrases)
