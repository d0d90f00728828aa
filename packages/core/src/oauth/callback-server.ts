// The loopback server to which the user's browser returns at the end of a sign-in. `listen` starts one for whoever
// closes it again; `shared` keeps one for all sign-ins of a process to a provider, of which only the newest waits.
import { once } from "node:events"
import { createServer, type IncomingMessage } from "node:http"
import type { AddressInfo } from "node:net"
import { promiseTry } from "../util/promise-try.ts"

export interface Reply {
  readonly status: number
  readonly type: string
  readonly body: string
}

export const html = (status: number, body: string): Reply => ({ status, type: "text/html; charset=utf-8", body })
export const text = (status: number, body: string): Reply => ({ status, type: "text/plain; charset=utf-8", body })
export const json = (status: number, value: object): Reply => ({
  status,
  type: "application/json",
  body: JSON.stringify(value),
})
export const notFound = text(404, "Not found")

export interface Address {
  readonly host: "localhost" | "127.0.0.1"
  /** With 0 the system chooses. */
  readonly port: number
}

export interface Listener {
  readonly port: number
  /** The port is free at once; a reply that is under way still goes out. */
  readonly close: () => void
}

type Handler = (url: URL, request: IncomingMessage) => Reply | Promise<Reply>

/** Fails with the system's error when the port is taken. */
export const listen = async ({ host, port }: Address, handle: Handler): Promise<Listener> => {
  const server = createServer(async (request, response) => {
    // Only a request that is malformed or broke off fails here, and its sender learns of it.
    const { status, type, body } = await promiseTry(() =>
      handle(new URL(request.url ?? "/", `http://${host}`), request),
    ).catch(() => text(400, "Bad request"))
    response.writeHead(status, { "content-type": type, connection: "close" }).end(body)
  })
  await once(server.listen(port, host), "listening")
  // A connection that could not be accepted is the browser's to try again; without a listener it would end the process.
  server.on("error", () => {}).unref()
  return { port: (server.address() as AddressInfo).port, close: () => void server.close() }
}

/** The body as text, or undefined as soon as it exceeds the limit. */
export const readBody = (request: IncomingMessage, limit: number) =>
  new Promise<string | undefined>((resolve, reject) => {
    const pieces: Array<Buffer> = []
    let size = 0
    request.on("data", (piece: Buffer) => {
      size += piece.length
      if (size > limit) resolve(undefined)
      else pieces.push(piece)
    })
    request.on("end", () => resolve(Buffer.concat(pieces).toString())).on("error", reject)
  })

export const WAIT_MS = 5 * 60_000

/** A sign-in whose browser has not come back yet. */
export interface Waiting<Attempt, Result> {
  readonly attempt: Attempt
  readonly port: number
  readonly resolve: (result: Result | Promise<Result>) => void
  readonly fail: (message: string) => void
}

export interface SharedOptions<Attempt, Result> extends Address {
  readonly timeoutText: string
  readonly supersededText: string
  /** `take` gives the waiting sign-in, which from then on is the handler's to settle. */
  readonly handle: (
    url: URL,
    take: () => Waiting<Attempt, Result> | undefined,
    request: IncomingMessage,
  ) => Reply | Promise<Reply>
}

export const shared = <Attempt, Result>(options: SharedOptions<Attempt, Result>) => {
  let listening: Promise<Listener> | undefined
  let waiting: Waiting<Attempt, Result> | undefined
  /** The sign-in for which the port is kept. */
  let newest: symbol | undefined

  const take = () => {
    const taken = waiting
    waiting = undefined
    return taken
  }

  const start = () =>
    listen(options, (url, request) => options.handle(url, take, request)).catch((error) => {
      listening = undefined
      throw error
    })

  /** Begins to wait, in place of an older sign-in. The port is kept until `outcome` has ended, or the time is up. */
  const begin = async (attempt: Attempt) => {
    const self = Symbol()
    newest = self
    listening ??= start()
    const { port, close } = await listening

    const { promise, resolve, reject } = Promise.withResolvers<Result>()
    // The client may never ask for the outcome.
    promise.catch(() => {})
    take()?.fail(options.supersededText)
    const own = { attempt, port, resolve, fail: (message: string) => reject(new Error(message)) }
    waiting = own

    const release = () => {
      clearTimeout(timer)
      if (waiting === own) take()?.fail(options.timeoutText)
      if (newest !== self) return
      newest = undefined
      listening = undefined
      close()
    }
    const timer = setTimeout(release, WAIT_MS).unref()
    return { port, outcome: () => promise.finally(release) }
  }
  return { begin }
}
