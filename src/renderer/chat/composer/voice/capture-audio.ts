/** Records a microphone stream into memory and measures its loudness meanwhile. */
import { encodeWav, SPEECH_SAMPLE_RATE, WAV_HEADER_BYTES } from "./wav.ts"

export interface AudioCapture {
  /** Ends the capture and answers it as a WAV file. */
  stop(): Promise<ArrayBuffer>
  cancel(): void
}

interface CaptureOptions {
  /** The largest WAV file that `stop` may answer. */
  maxBytes: number
  /** Once per frame, from 0 to 1. */
  onLevel(level: number): void
  /** `maxBytes` is reached; later sound is not kept. */
  onFull(): void
}

const BLOCK_SAMPLES = 4096
const ANALYSER_SAMPLES = 512
const LEVEL_GAIN = 3.5

export async function captureAudio(stream: MediaStream, options: CaptureOptions): Promise<AudioCapture> {
  const context = new AudioContext()
  const source = context.createMediaStreamSource(stream)
  const analyser = new AnalyserNode(context, { fftSize: ANALYSER_SAMPLES })
  const tap = context.createScriptProcessor(BLOCK_SAMPLES, 1, 1)
  // A node runs only when it leads to the output; the gain of 0 keeps that silent.
  const mute = new GainNode(context, { gain: 0 })
  source.connect(analyser)
  source.connect(tap).connect(mute).connect(context.destination)

  const maxSeconds = (options.maxBytes - WAV_HEADER_BYTES) / 2 / SPEECH_SAMPLE_RATE
  const maxBlocks = Math.floor((maxSeconds * context.sampleRate) / BLOCK_SAMPLES)
  const blocks: Float32Array<ArrayBuffer>[] = []
  tap.onaudioprocess = ({ inputBuffer }) => {
    if (blocks.length < maxBlocks) blocks.push(inputBuffer.getChannelData(0).slice())
    else options.onFull()
  }

  const wave = new Uint8Array(ANALYSER_SAMPLES)
  let frame = requestAnimationFrame(function measure() {
    frame = requestAnimationFrame(measure)
    analyser.getByteTimeDomainData(wave)
    options.onLevel(loudness(wave))
  })

  let closed = false
  function close() {
    if (closed) return
    closed = true
    cancelAnimationFrame(frame)
    tap.onaudioprocess = null
    for (const node of [source, analyser, tap, mute]) node.disconnect()
    void context.close()
  }

  await context.resume().catch((error) => {
    close()
    throw error
  })
  return {
    cancel: close,
    async stop() {
      close()
      return encodeWav(await resample(blocks, context.sampleRate), SPEECH_SAMPLE_RATE)
    },
  }
}

function loudness(wave: Uint8Array) {
  const energy = wave.reduce((sum, byte) => sum + ((byte - 128) / 128) ** 2, 0)
  return Math.min(1, Math.sqrt(energy / wave.length) * LEVEL_GAIN)
}

async function resample(blocks: readonly Float32Array<ArrayBuffer>[], sampleRate: number) {
  if (blocks.length === 0) return new Float32Array()
  const buffer = new AudioBuffer({ length: blocks.length * BLOCK_SAMPLES, sampleRate })
  for (const [index, block] of blocks.entries()) buffer.copyToChannel(block, 0, index * BLOCK_SAMPLES)
  if (sampleRate === SPEECH_SAMPLE_RATE) return buffer.getChannelData(0)

  const offline = new OfflineAudioContext(1, Math.round(buffer.duration * SPEECH_SAMPLE_RATE), SPEECH_SAMPLE_RATE)
  const player = new AudioBufferSourceNode(offline, { buffer })
  player.connect(offline.destination)
  player.start()
  return (await offline.startRendering()).getChannelData(0)
}
