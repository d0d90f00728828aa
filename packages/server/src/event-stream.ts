// The event stream of one client. What the client has not read yet waits here, so that publishers never wait for it.
import { Readable } from "node:stream"
import { Effect, Equal } from "effect"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"

/** How many bytes may wait before a client is taken for one that no longer reads. */
export const LIMIT = 64 * 1024 * 1024

export const encode = (frame: unknown) => Buffer.from(`data: ${JSON.stringify(frame)}\n\n`)

export interface Options {
  readonly opening: ReadonlyArray<Uint8Array>
  /** `every` is in milliseconds. */
  readonly heartbeat: { readonly every: number; readonly frame: () => Uint8Array }
  /** How many frames may wait. It takes the place of the limit in bytes. */
  readonly capacity?: number
}

export class EventStream extends Readable {
  /** Frames of this turn of the event loop. They leave together: a system call for each would cost more than the rest. */
  #batch: Array<Uint8Array> = []
  #finished = false
  readonly #capacity: number | undefined

  constructor({ opening, heartbeat, capacity }: Options) {
    // In object mode the length of the stream counts frames.
    super({ read: () => {}, objectMode: capacity !== undefined })
    this.#capacity = capacity
    // A broken response is reported with all that it holds, and reports are compared: that would read every byte in here.
    Equal.byReferenceUnsafe(this)
    for (const frame of opening) this.push(frame)
    const timer = setInterval(() => this.send(heartbeat.frame()), heartbeat.every)
    this.once("close", () => clearInterval(timer))
  }

  send(frame: Uint8Array) {
    if (this.#finished || this.destroyed) return
    if (this.#batch.push(frame) === 1) setImmediate(() => this.#flush())
  }

  /** Never drops a frame: a client that is too far behind loses its connection, and so knows to start anew. */
  #flush() {
    // Frames of this turn don't count against the capacity: the client has had no chance to read them.
    const waiting = this.readableLength
    for (const frame of this.#batch.splice(0)) this.push(frame)
    const isBehind = this.#capacity === undefined ? this.readableLength > LIMIT : waiting >= this.#capacity
    if (isBehind) this.destroy(new Error("The client does not read its events"))
  }

  /** Ends the stream after what was sent. */
  finish() {
    if (this.#finished || this.destroyed) return
    this.#finished = true
    this.#flush()
    this.push(null)
  }
}

export const headers = {
  "cache-control": "no-cache, no-transform",
  "x-accel-buffering": "no",
  "x-content-type-options": "nosniff",
}

/** `aborted` is called when a client within this process gives up; any other closes its connection. */
export const respond = Effect.fnUntraced(function* (name: string, stream: EventStream, aborted: () => void) {
  const { source } = yield* HttpServerRequest
  if (source instanceof Request) {
    if (source.signal.aborted) aborted()
    else source.signal.addEventListener("abort", aborted, { once: true })
  }
  yield* Effect.logInfo(`${name} connected`)
  const fork = Effect.runForkWith(yield* Effect.context<never>())
  stream.once("error", () => {}) // Its reason is logged when the stream closes.
  stream.once("close", () =>
    fork(Effect.logInfo(`${name} disconnected`, { reason: stream.errored?.message ?? "ended" })),
  )
  // A client within the process that leaves off reading is noticed by this kind of stream only.
  const body = source instanceof Request ? Readable.toWeb(stream) : stream
  return HttpServerResponse.raw(body, { headers, contentType: "text/event-stream" })
})
