/** The class in whose room this PC stands. All texts are empty while nobody is logged in. */
export type OwnClass = { classId: string; className: string; schoolName: string; grade: string }

declare module '../../desktop/shared/channels' {
  interface Requests {
    'get-own-class': () => OwnClass
  }

  interface Pushes {
    /** To every page, whenever a class is logged in or out. */
    'own-class': (own: OwnClass) => void
  }
}
