let collator: Intl.Collator | undefined

/** Sorts Chinese by its sound, and 2 before 10. The collator takes a while to make, so no start has to wait for it. */
export function inChineseOrder(one: string, other: string): number {
  collator ??= new Intl.Collator('zh-CN', { numeric: true })
  return collator.compare(one, other)
}
