// Sounds in place of a classroom's microphone, for machines without one. The browser plays such a sound again and again.

const RATE = 16_000
/**
 * How long the loudness stays the same. A look at the sound takes less time, so that each look finds one loudness, and the next
 * look another.
 */
const SYLLABLE_MS = 80

/**
 * Gives the samples of a noise one by one: white, or only what sounds below so many hertz, as fans, streets and buildings do.
 * Its mean loudness is that of the loudest square wave.
 */
export function createNoise({ below = Number.POSITIVE_INFINITY, rate = RATE } = {}): () => number {
  const kept = Math.exp((-2 * Math.PI * below) / rate)
  // Makes up for how little both steps of the filter leave of white noise.
  const gain = Math.sqrt((3 * (1 - kept ** 2) ** 3) / (1 + kept ** 2)) / (1 - kept) ** 2
  let [seed, first, second] = [1, 0, 0]
  return () => {
    seed = (seed * 48_271) % 2_147_483_647
    first += (1 - kept) * (seed / 1_073_741_823.5 - 1 - first)
    second += (1 - kept) * (first - second)
    return gain * second
  }
}

/** A WAV of noise whose loudness changes with each syllable; in dB below the loudest that a microphone can give. */
export function soundOf(levels: readonly number[], below?: number): Buffer {
  const length = (RATE * SYLLABLE_MS) / 1000
  const samples = Buffer.alloc(levels.length * length * 2)
  const noise = createNoise({ below })
  for (const [index, level] of levels.entries()) {
    const loudness = 10 ** (-level / 20) * 32_767
    for (let at = 0; at < length; at++) samples.writeInt16LE(Math.round(loudness * noise()), (index * length + at) * 2)
  }
  const header = Buffer.alloc(44)
  header.write('RIFF')
  header.writeUInt32LE(36 + samples.length, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(RATE, 24)
  header.writeUInt32LE(RATE * 2, 28)
  header.writeUInt16LE(2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(samples.length, 40)
  return Buffer.concat([header, samples])
}

/** A class that reads aloud. Where a test lets minutes go by in seconds, a syllable lasts as long as a sentence. */
export const classReads = () => soundOf(Array.from({ length: 90 }, (_, index) => 24 + ((index * 7) % 9)))

/** A loud and even noise, and nobody who reads. */
export const roomHisses = () => soundOf([34])

/** A quiet room with the hum of its building. */
export const roomHums = () => soundOf(Array(90).fill(60), 300)
