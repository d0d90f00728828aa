// An agent server for tests that need exact timing or odd answers: the test writes its frames and its routes.
import { once } from "node:events"
import { createServer, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { text } from "node:stream/consumers"

export interface ScriptedRequest {
  /** Such as "GET /session/status". */
  readonly route: string
  /**
   * Of a parameter given more than once, the last value stays.
   */
  readonly query: Record<string, string>
  /**
   * The parsed JSON, or undefined when nothing was sent.
   */
  readonly body: unknown
}

export interface ScriptedAnswer {
  /**
   * 200 when left out.
   */
  readonly status?: number
  readonly headers?: Record<string, string>
  readonly body?: unknown
}

/**
 * A function runs anew for each request. It may return a promise that the test settles later,
 * which holds the answer back until then.
 */
type Route = ScriptedAnswer | ((request: ScriptedRequest) => ScriptedAnswer | Promise<ScriptedAnswer>)

/**
 * The blank line ends a server-sent event. JSON escapes line breaks inside strings, so one data
 * line is enough.
 */
export const frame = (type: string, properties: object = {}) => `data: ${JSON.stringify({ type, properties })}\n\n`

export const statusFrame = (sessionID: string, type: string) => frame("session.status", { sessionID, status: { type } })

/**
 * The message id is that of the assistant's message in `history`.
 */
export const deltaFrame = (sessionID: string, delta: string, partID = "prt_1") =>
  frame("message.part.delta", { sessionID, messageID: "msg_2", partID, field: "text", delta })

/** A history whose answer has these fields, or none. */
export const history = (answer?: object) => [
  { info: { id: "msg_1", role: "user" }, parts: [{ id: "prt_0", type: "text", text: "Привет" }] },
  ...(answer ? [{ info: { id: "msg_2", role: "assistant", ...answer }, parts: [] }] : []),
]

/**
 * Listens on a free local port and resolves once it accepts connections. `routes` is looked up at
 * each request, so a test may add or replace entries while the server runs.
 */
export async function startScriptedServer() {
  const requests: ScriptedRequest[] = []
  const streams = new Set<ServerResponse>()
  const connection = new AbortController()
  const routes: Record<string, Route> = {
    "GET /api/health": { body: { healthy: true } },
    "GET /config": { body: {} },
    "GET /global/config": { body: {} },
    "GET /path": { body: { worktree: "/" } },
    "GET /session/status": { body: {} },
    // The chat that tests open unless they say otherwise.
    "GET /session/ses_1": { body: { id: "ses_1" } },
    "PATCH /session/ses_1": { body: { id: "ses_1" } },
  }

  const server = createServer(async (incoming, response) => {
    const url = new URL(incoming.url!, "http://server")
    // An upload that breaks off counts as an empty body.
    const sent = await text(incoming).catch(() => "")
    const route = `${incoming.method} ${url.pathname}`
    const request = { route, query: Object.fromEntries(url.searchParams), body: sent ? JSON.parse(sent) : undefined }
    // Noted before the answer is made, so `asked` also finds requests whose answer is still held
    // back.
    requests.push(request)
    // A test that scripts this route itself takes over the answer, and `emit` then doesn't reach
    // that response.
    if (route === "GET /event" && !routes[route]) {
      response.writeHead(200, { "content-type": "text/event-stream" }).write(frame("server.connected"))
      streams.add(response)
      // Keeps `emit` from writing to a client that has gone.
      response.on("close", () => streams.delete(response))
      return
    }
    // The message names the route, which shows a test what it forgot to script.
    const script = routes[route] ?? { status: 404, body: { data: { message: `No ${route}` } } }
    const { status = 200, headers, body } = typeof script === "function" ? await script(request) : script
    response.writeHead(status, headers).end(JSON.stringify(body))
  }).listen(0, "127.0.0.1")
  // The port is chosen by the system and known only after this event.
  await once(server, "listening")
  const { port } = server.address() as AddressInfo

  return {
    port,
    handle: {
      ...{ url: `http://127.0.0.1:${port}`, username: "u", password: "p", token: "token" },
      lost: connection.signal,
      stop: async () => {},
    },
    routes,
    streams,
    requests,
    asked: (route: string) => requests.filter((request) => request.route === route),
    /** In one chunk, to every open stream. */
    emit(...frames: string[]) {
      for (const stream of streams) stream.write(frames.join(""))
    },
    // An orderly end, unlike `loseConnection`, which breaks the streams off.
    endStreams() {
      for (const stream of streams) stream.end()
    },
    /** As when the server is on an SSH host. */
    loseConnection(reason: Error) {
      // Abort listeners run synchronously, so `lost` is already set with its reason when the
      // streams break.
      connection.abort(reason)
      for (const stream of streams) stream.destroy()
    },
    close() {
      // `close` alone refuses new connections but leaves open event streams running, so these are
      // cut as well.
      server.close()
      server.closeAllConnections()
    },
  }
}
