/** What the school takes voices in: mono, 16 bits, so many samples a second. */
export const VOICE_OUTPUT_SAMPLE_RATE = 16_000

const HEADER_BYTES = 44

/** A WAV file of what a microphone gave at `inputRate`. Nothing heard makes a file without sound. */
export function encodePcm16Wav(
  chunks: readonly Float32Array[],
  inputRate: number,
  outputRate = VOICE_OUTPUT_SAMPLE_RATE,
): Uint8Array<ArrayBuffer> {
  const samples = resampleMono(mergePcmChunks(chunks), inputRate, outputRate)
  const file = new DataView(new ArrayBuffer(HEADER_BYTES + samples.length * 2))
  const word = (at: number, letters: string) => {
    for (const [index, letter] of [...letters].entries()) file.setUint8(at + index, letter.charCodeAt(0))
  }
  word(0, 'RIFF')
  file.setUint32(4, 36 + samples.length * 2, true)
  word(8, 'WAVEfmt ')
  file.setUint32(16, 16, true)
  file.setUint16(20, 1, true)
  file.setUint16(22, 1, true)
  file.setUint32(24, outputRate, true)
  file.setUint32(28, outputRate * 2, true)
  file.setUint16(32, 2, true)
  file.setUint16(34, 16, true)
  word(36, 'data')
  file.setUint32(40, samples.length * 2, true)
  for (const [index, sample] of samples.entries()) {
    const clamped = Math.max(-1, Math.min(1, sample))
    file.setInt16(HEADER_BYTES + index * 2, Math.round(clamped * (clamped < 0 ? 32768 : 32767)), true)
  }
  return new Uint8Array(file.buffer)
}

function mergePcmChunks(chunks: readonly Float32Array[]): Float32Array {
  const merged = new Float32Array(chunks.reduce((length, chunk) => length + chunk.length, 0))
  let at = 0
  for (const chunk of chunks) {
    merged.set(chunk, at)
    at += chunk.length
  }
  return merged
}

function resampleMono(samples: Float32Array, inputRate: number, outputRate: number): Float32Array {
  if (!samples.length) return samples
  if (!(Number.isFinite(inputRate) && inputRate > 0)) throw new Error('Invalid audio sample rate')
  if (inputRate === outputRate) return samples
  const ratio = inputRate / outputRate
  const resampled = new Float32Array(Math.max(1, Math.round(samples.length / ratio)))
  const sampleAt = ratio > 1 ? meanOf : between
  return resampled.map((_, index) => sampleAt(samples, index * ratio, (index + 1) * ratio))
}

/** The mean of the samples between two places. */
function meanOf(samples: Float32Array, from: number, to: number): number {
  const start = Math.floor(from)
  const part = samples.subarray(start, Math.max(start + 1, Math.floor(to)))
  return part.reduce((sum, sample) => sum + sample, 0) / (part.length || 1)
}

/** A slow microphone gives fewer samples than are written: what lies between two of them is estimated. */
function between(samples: Float32Array, at: number): number {
  const before = Math.min(Math.floor(at), samples.length - 1)
  const [one = 0, next = one] = samples.subarray(before, before + 2)
  return one + (next - one) * (at - before)
}
