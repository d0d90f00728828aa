/*
 * Checks that readEventChunk cancels a stream it gives up on; these streams yield no chunk, so
 * only the 5 ms limit or the aborted signal ends the read.
 */
import { expect, it, vi } from "vitest"
import { readEventChunk } from "./event-stream.ts"

it.each([
  ["silence", new AbortController().signal, "Поток событий не передавал данные 5 мс"],
  ["a cancelled signal", AbortSignal.abort("stop"), "Поток событий прерван"],
])("a read that ends by %s cancels its stream", async (_, signal, message) => {
  const cancel = vi.fn()
  await expect(readEventChunk(new ReadableStream({ cancel }).getReader(), signal, 5)).rejects.toThrow(message)
  expect(cancel).toHaveBeenCalledOnce()
})
