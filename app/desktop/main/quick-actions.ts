import { failure, type Outcome } from '../shared/outcome'

/** Something that one touch sets going, from wherever the class is: the handle at the edge, the tray, a widget. */
export interface QuickAction {
  id: string
  label: string
  /** The name of an icon in `page-kit/icons.ts`. */
  icon: string
  /** Only a failure has to be told. */
  run: (said?: unknown) => Outcome | undefined | Promise<Outcome | undefined>
  /** For an action that is on or off. `title` says what the next press does. */
  state?: () => { isOn: boolean; title: string }
  /** For an action that there is only at times. */
  isOffered?: () => boolean
  /** Its place among the entries of the tray's menu; without one, the action is not in that menu. */
  trayPlace?: number
}

/** Features offer their actions here; whoever lists them knows none of them. */
export function createQuickActions() {
  const actions = new Map<string, QuickAction>()
  return {
    offer(action: QuickAction): void {
      if (actions.has(action.id)) throw new Error(`Two features offer ${action.id}`)
      actions.set(action.id, action)
    },
    /** The actions that there are now. */
    all: () => [...actions.values()].filter(({ isOffered }) => isOffered?.() ?? true),
    /** Whether a feature of this PC has offered the action. */
    has: (id: string) => actions.has(id),
    /** Fails in words for people, whatever went wrong. */
    async run(id: string, said?: unknown): Promise<Outcome> {
      try {
        const action = actions.get(id)
        if (!action) return failure('快捷功能不可用')
        return (await action.run(said)) ?? { success: true }
      } catch (error) {
        console.error(`[quick-actions] ${id}:`, error)
        return failure('暂时无法打开')
      }
    },
  }
}

export type QuickActions = ReturnType<typeof createQuickActions>
