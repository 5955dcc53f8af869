import { hearShell } from '../../dashboard/kit/shell-messages'

/** Whether people can see a page, or it goes on behind others. A page that was made to work unseen counts as seen. */
export interface Sight {
  isSeen(): boolean
  /** Calls `changed` with every change, until the returned function is called. */
  follow(changed: () => void): () => void
}

export function createSight(): Sight {
  /** False while the main window shows another tool, such as the inbox, and keeps this page behind it. */
  let isOnView = true
  return {
    isSeen: () => isOnView && !document.hidden,
    follow(changed) {
      const turn = (on: boolean) => () => {
        isOnView = on
        changed()
      }
      const undo = [hearShell('dashboard-tool-left', turn(false)), hearShell('dashboard-tool-activated', turn(true))]
      document.addEventListener('visibilitychange', changed)
      return () => {
        document.removeEventListener('visibilitychange', changed)
        for (const one of undo) one()
      }
    },
  }
}
