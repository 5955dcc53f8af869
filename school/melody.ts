/** A WAV file of notes, each a pitch and its seconds; pitch 0 is a pause. */
export function melody(notes: [pitch: number, seconds: number][]) {
  const rate = 16_000
  const samples = notes.flatMap(([pitch, seconds]) =>
    Array.from({ length: Math.round(seconds * rate) }, (_, index) => {
      const at = index / rate
      const loudness = Math.min(1, at * 100) * (1 - at / seconds)
      return 12_000 * loudness * Math.sin(2 * Math.PI * pitch * at)
    }),
  )
  const wav = Buffer.alloc(44 + samples.length * 2)
  wav.write('RIFF')
  wav.writeUInt32LE(wav.length - 8, 4)
  wav.write('WAVEfmt ', 8)
  for (const [offset, value] of [
    [16, 16],
    [24, rate],
    [28, rate * 2],
    [40, samples.length * 2],
  ] as const)
    wav.writeUInt32LE(value, offset)
  for (const [offset, value] of [
    [20, 1],
    [22, 1],
    [32, 2],
    [34, 16],
  ] as const)
    wav.writeUInt16LE(value, offset)
  wav.write('data', 36)
  for (const [index, sample] of samples.entries()) wav.writeInt16LE(Math.round(sample), 44 + index * 2)
  return wav
}
