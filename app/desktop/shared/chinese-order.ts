let collator: Intl.Collator | undefined

/** Chinese by its sound, and 2 before 10. To learn the order takes a while, which no start has to wait for. */
export function inChineseOrder(one: string, other: string): number {
  collator ??= new Intl.Collator('zh-CN', { numeric: true })
  return collator.compare(one, other)
}
