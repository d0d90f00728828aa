import { expect, it } from "vitest"
import { chunks, decodeInput, metaFrame, REPLAY_CHUNK } from "./protocol.ts"

const full = "x".repeat(REPLAY_CHUNK)

it.each([
  ["", []],
  [full, [full]],
  [`${full}y`, [full, "y"]],
  [`${full.slice(1)}😀y`, [full.slice(1), "😀y"]],
])("cuts a replay into frames without halving a character (case %#)", (text, frames) => {
  expect(chunks(text)).toEqual(frames)
})

it("tells the position in bytes that no text frame has", () => {
  expect(Buffer.from(metaFrame(10)).toString("latin1")).toBe('\0{"cursor":10}')
})

it.each([
  ["", ""],
  ["ls\n", "ls\n"],
  [new TextEncoder().encode("é"), "é"],
  [Uint8Array.of(0x80), undefined],
])("takes input as text or as its bytes: %j", (message, text) => {
  expect(decodeInput(message)).toBe(text)
})
