// Reads an agent server's stream of server-sent events, chunk by chunk.
import { createParser } from "eventsource-parser"
import { MAX_ANSWER_BYTES } from "../../server/request.ts"

const EVENT_STREAM_IDLE_TIMEOUT_MS = 30_000

type Reader = ReadableStreamDefaultReader<Uint8Array>

/** The server has ended the stream in good order. */
export class EventStreamClosedError extends Error {
  constructor() {
    super("Поток событий закрыт")
  }
}

/** A cancelled signal or `timeout` milliseconds of silence cancel the reader and fail the read; 0 sets no limit. */
export async function readEventChunk(reader: Reader, signal: AbortSignal, timeout = EVENT_STREAM_IDLE_TIMEOUT_MS) {
  const stopped = Promise.withResolvers<Error>()
  const interrupt = () =>
    stopped.resolve(signal.reason instanceof Error ? signal.reason : new Error("Поток событий прерван"))
  const giveUp = () => stopped.resolve(new Error(`Поток событий не передавал данные ${timeout} мс`))
  const timer = timeout > 0 ? setTimeout(giveUp, timeout) : undefined
  signal.addEventListener("abort", interrupt)
  if (signal.aborted) interrupt()
  try {
    const outcome = await (signal.aborted ? stopped.promise : Promise.race([stopped.promise, reader.read()]))
    if (!(outcome instanceof Error)) return outcome
    // The reason for stopping says more than a failure to cancel.
    await reader.cancel(outcome).catch(() => {})
    throw outcome
  } finally {
    clearTimeout(timer)
    signal.removeEventListener("abort", interrupt)
  }
}

/** The data of each event. It never ends but by a failure, which is `EventStreamClosedError` for a clean end. */
export const readEventData = (body: ReadableStream<Uint8Array>, signal: AbortSignal, idleTimeout?: number) =>
  // The reader is taken at once: the platform cancels a body without one when its response is collected as garbage.
  eventData(body.getReader(), signal, idleTimeout)

async function* eventData(reader: Reader, signal: AbortSignal, idleTimeout?: number) {
  const complete: string[] = []
  const parser = createParser({
    onEvent: ({ data }) => complete.push(data),
    onError: () => console.error("Не удалось разобрать событие потока"),
    // Past it, the next chunk fails the stream.
    maxBufferSize: MAX_ANSWER_BYTES,
  })
  const decoder = new TextDecoder()
  try {
    for (;;) {
      const chunk = await readEventChunk(reader, signal, idleTimeout)
      if (chunk.done) throw new EventStreamClosedError()
      parser.feed(decoder.decode(chunk.value, { stream: true }))
      yield* complete.splice(0)
    }
  } finally {
    // Closes the connection when the caller stops reading; a stream that has failed has nothing left to close.
    await reader.cancel().catch(() => {})
  }
}
