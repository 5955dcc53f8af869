/** So long a class may look at something that nobody touches. What is left for longer belongs to another lesson. */
export const LESSON_MS = 45 * 60_000
