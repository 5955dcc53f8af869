/** Two notes and a rest, over and over. */
const NOTES = [880, 1108.73]
const ROUND_MS = 3000

/** Lets the classroom hear that somebody calls. Returns the function that stops it. */
export function ring(): () => void {
  const context = new AudioContext()
  const chime = () => {
    for (const [place, frequency] of [...NOTES, ...NOTES].entries()) {
      const at = context.currentTime + place * 0.28
      const note = context.createOscillator()
      const volume = context.createGain()
      note.frequency.value = frequency
      volume.gain.setValueAtTime(0, at)
      volume.gain.linearRampToValueAtTime(0.25, at + 0.02)
      volume.gain.exponentialRampToValueAtTime(0.001, at + 0.5)
      note.connect(volume).connect(context.destination)
      note.start(at)
      note.stop(at + 0.5)
    }
  }
  chime()
  const timer = setInterval(chime, ROUND_MS)
  return () => {
    clearInterval(timer)
    void context.close()
  }
}
