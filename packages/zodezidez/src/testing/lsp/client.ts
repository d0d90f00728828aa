// A language server inside the test's own process: the test holds its end of the connection and answers as it likes.
import { EventEmitter } from "node:events"
import { PassThrough } from "node:stream"
import { createMessageConnection, StreamMessageReader, StreamMessageWriter } from "vscode-jsonrpc/node"
import type { Handle } from "../../lsp/client.ts"

export interface Received {
  readonly method: string
  readonly params: any
}

/**
 * Gives a handle that looks like a spawned process, with `connection` as the server's end. Only
 * `initialize` is answered here; the test registers handlers for other requests on `connection`.
 */
export const fakeServer = (capabilities: object = {}, initialization?: Handle["initialization"]) => {
  // Named from the process's side: the fake server reads `stdin` and writes `stdout`, while the
  // client does the reverse.
  const [stdin, stdout, stderr] = [new PassThrough(), new PassThrough(), new PassThrough()]
  const connection = createMessageConnection(new StreamMessageReader(stdin), new StreamMessageWriter(stdout))
  const received: Array<Received> = []
  connection.onNotification((method, params) => void received.push({ method, params }))
  connection.onRequest("initialize", (params) => {
    // The notification handler above doesn't see requests, so this one is recorded by hand, in the
    // same list and order.
    received.push({ method: "initialize", params })
    return { capabilities }
  })
  connection.listen()

  const child = Object.assign(new EventEmitter(), {
    stdin,
    stdout,
    stderr,
    exitCode: null,
    signalCode: null as unknown,
  })
  // Leaves the traces of a process ended by a signal: `signalCode` is set, `exitCode` stays null
  // and the streams are closed.
  const kill = () => {
    child.signalCode = "SIGTERM"
    for (const stream of [stdin, stdout, stderr]) stream.destroy()
    return true
  }
  const process = Object.assign(child, { kill }) as unknown as Handle["process"]
  return { handle: { process, ...(initialization && { initialization }) }, connection, received, kill }
}

/** Lets messages and files arrive, whatever the test's clock says. */
export const until = async (condition: () => boolean) => {
  // Real time, up to 25 seconds. `setImmediate` below gives pending input its turn between two
  // checks.
  const deadline = performance.now() + 25_000
  while (!condition()) {
    if (performance.now() > deadline) throw new Error("It did not happen")
    await new Promise((resolve) => setImmediate(resolve))
  }
}
