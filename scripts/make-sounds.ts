/** Writes the page's two sounds: a few soft, bell-like notes each. Run it after changing a melody, and keep the files. */
import { writeFile } from "node:fs/promises"

const RATE = 22_050
const NOTE_SECONDS = 0.5
const PEAK = 0.3

/** The pitch in hertz and the start in seconds of each note. */
const MELODIES: Record<string, readonly (readonly [number, number])[]> = {
  notification: [
    [659.25, 0],
    [880, 0.12],
  ],
  celebration: [
    [523.25, 0],
    [659.25, 0.09],
    [783.99, 0.18],
    [1046.5, 0.29],
  ],
}

function bell(pitch: number, time: number): number {
  if (time < 0 || time > NOTE_SECONDS) return 0
  // The envelope begins and ends at zero, or the note would click.
  const envelope = Math.min(1, time / 0.008) * Math.exp(-7 * time) * (1 - time / NOTE_SECONDS)
  const phase = 2 * Math.PI * pitch * time
  return envelope * (Math.sin(phase) + 0.15 * Math.sin(2 * phase))
}

/** A WAVE file of one channel with 16-bit samples. */
function wave(samples: readonly number[]): Buffer {
  const file = Buffer.alloc(44 + samples.length * 2)
  file.write("RIFF", 0)
  file.writeUInt32LE(file.length - 8, 4)
  file.write("WAVEfmt ", 8)
  file.writeUInt32LE(16, 16) // length of the format block
  file.writeUInt16LE(1, 20) // uncompressed
  file.writeUInt16LE(1, 22) // channels
  file.writeUInt32LE(RATE, 24)
  file.writeUInt32LE(RATE * 2, 28) // bytes a second
  file.writeUInt16LE(2, 32) // bytes a sample
  file.writeUInt16LE(16, 34) // bits a sample
  file.write("data", 36)
  file.writeUInt32LE(samples.length * 2, 40)
  for (const [index, sample] of samples.entries()) file.writeInt16LE(Math.round(sample * 32_767), 44 + index * 2)
  return file
}

for (const [name, notes] of Object.entries(MELODIES)) {
  const length = Math.ceil((notes.at(-1)![1] + NOTE_SECONDS) * RATE)
  const samples = Array.from({ length }, (_, index) =>
    notes.reduce((sum, [pitch, start]) => sum + PEAK * bell(pitch, index / RATE - start), 0),
  )
  await writeFile(new URL(`../src/renderer/public/sounds/${name}.wav`, import.meta.url), wave(samples))
}
