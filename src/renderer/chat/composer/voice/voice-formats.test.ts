/*
 * Pins down the exact bytes of an encoded WAV file, the joining of short pauses in the wave, and
 * the clock text.
 */
import { expect, test } from "vitest"
import { clockText, waveBars } from "./level-meter.ts"
import { encodeWav } from "./wav.ts"

test("a WAV file has its header and the clamped samples", () => {
  const wav = new Uint8Array(encodeWav(Float32Array.of(-2, -0.5, 0.5, 2), 16_000))
  const hex = [...wav].map((byte) => byte.toString(16).padStart(2, "0")).join("")
  const riff = "52494646 2c000000 57415645"
  const format = "666d7420 10000000 0100 0100 803e0000 007d0000 0200 1000"
  // Little-endian samples: -2 is clamped to -1 and gives -32768 (0080), -0.5 gives -16384 (00c0),
  // 0.5 gives 16383.5, cut to 16383 (ff3f), and 2 gives 32767 (ff7f).
  const data = "64617461 08000000 0080 00c0 ff3f ff7f"
  expect(hex).toBe((riff + format + data).replaceAll(" ", ""))
})

test("a pause of two bars joins the speech around it, one of three does not", () => {
  const bars = waveBars([...".#..#...#."].map((bar) => (bar === "#" ? 0.5 : 0.08)))
  expect(bars.map(({ strong }) => (strong ? "#" : ".")).join("")).toBe(".####...#.")
})

test("the clock", () => expect([7, 65, 6000].map(clockText)).toEqual(["00:07", "01:05", "100:00"]))
