import type { SchoolAnswer } from '../../connection/shared/school-answer'
import type { Outcome } from '../../desktop/shared/outcome'
import type { DataCollectionOverview, DataCollectionPush, DataCollectionSubmission } from './collection'

declare module '../../desktop/shared/channels' {
  interface Requests {
    'get-data-collection': (wanted: { classId: string }) => Outcome<{ data: DataCollectionOverview }>
    'submit-data-collection': (submission: DataCollectionSubmission) => SchoolAnswer
  }

  interface Messages {
    /** Opens a form in a window of its own, as the school has sent it. */
    'open-data-collection': (push: { task: unknown; classInfo: unknown }) => void
    'close-data-collection-window': () => void
  }

  interface Pushes {
    'load-data-collection': (push: DataCollectionPush) => void
  }
}
