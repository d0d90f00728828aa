/** The format in which speech is sent for transcription: mono 16-bit WAV. */
import { clamp } from "../../../kit/clamp.ts"

export const WAV_HEADER_BYTES = 44
export const SPEECH_SAMPLE_RATE = 16_000
/** The host refuses a larger recording. */
export const MAX_WAV_BYTES = 20 * 1024 * 1024

export function encodeWav(samples: Float32Array, sampleRate: number): ArrayBuffer {
  const dataBytes = samples.length * 2
  const wav = new ArrayBuffer(WAV_HEADER_BYTES + dataBytes)
  const view = new DataView(wav)
  const writeText = (offset: number, text: string) => new Uint8Array(wav).set(new TextEncoder().encode(text), offset)

  writeText(0, "RIFF")
  view.setUint32(4, wav.byteLength - 8, true)
  writeText(8, "WAVEfmt ")
  view.setUint32(16, 16, true) // size of the format block
  view.setUint16(20, 1, true) // PCM
  view.setUint16(22, 1, true) // channels
  view.setUint32(24, sampleRate, true)
  view.setUint32(28, sampleRate * 2, true) // bytes per second
  view.setUint16(32, 2, true) // bytes per frame
  view.setUint16(34, 16, true) // bits per sample
  writeText(36, "data")
  view.setUint32(40, dataBytes, true)
  for (let index = 0; index < samples.length; index++) {
    const sample = clamp(samples[index]!, -1, 1)
    view.setInt16(WAV_HEADER_BYTES + index * 2, sample * (sample < 0 ? 32768 : 32767), true)
  }
  return wav
}
