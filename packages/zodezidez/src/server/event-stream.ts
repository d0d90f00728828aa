// The event stream of one client. What the client has not read yet waits here, so that publishers never wait for it.
import { Readable } from "node:stream"
import { Equal } from "effect"

/** In milliseconds. */
const HEARTBEAT = 10_000

/** How many bytes may wait before a client is taken for one that no longer reads. */
export const LIMIT = 64 * 1024 * 1024

export const encode = (frame: unknown) => Buffer.from(`data: ${JSON.stringify(frame)}\n\n`)

export class EventStream extends Readable {
  /** Frames of this turn of the event loop. They leave together: a system call for each would cost more than the rest. */
  #batch: Array<Uint8Array> = []
  #finished = false

  /** `notice` makes the frames that the server sends of its own accord. */
  constructor(notice: (type: string) => unknown) {
    super({ read: () => {} })
    // A broken response is reported with all that it holds, and reports are compared: that would read every byte in here.
    Equal.byReferenceUnsafe(this)
    this.push(encode(notice("server.connected")))
    const heartbeat = setInterval(() => this.send(encode(notice("server.heartbeat"))), HEARTBEAT)
    this.once("close", () => clearInterval(heartbeat))
  }

  send(frame: Uint8Array) {
    if (this.#finished || this.destroyed) return
    if (this.#batch.push(frame) === 1) setImmediate(() => this.#flush())
  }

  /** Never drops a frame: a client that is too far behind loses its connection, and so knows to start anew. */
  #flush() {
    for (const frame of this.#batch.splice(0)) this.push(frame)
    if (this.readableLength > LIMIT) this.destroy(new Error("The client does not read its events"))
  }

  /** Ends the stream after what was sent. */
  finish() {
    if (this.#finished || this.destroyed) return
    this.#finished = true
    this.#flush()
    this.push(null)
  }
}
