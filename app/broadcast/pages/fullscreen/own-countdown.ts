/** The badge beside the sender's name. */
export function ownCountdownText(seconds: number): string {
  if (seconds <= 0) return '[关闭中]'
  const minutes = Math.floor(seconds / 60)
  return `[${minutes ? `${minutes}m` : ''}${seconds % 60}s]`
}
