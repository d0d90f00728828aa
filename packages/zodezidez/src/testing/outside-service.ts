// A loopback server that plays outside services for tests of sign-ins: the test gives it a function for each path, and
// reads what it was sent. Beside it, the streams in which the Responses and the Messages API answer.
import { once } from "node:events"
import { createServer, type IncomingHttpHeaders, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { text as readText } from "node:stream/consumers"
import { parseRecord } from "@zodezidez/core/util/parse-record"
import { type WebSocket, WebSocketServer } from "ws"

/**
 * Plays HTTP and WebSocket services on one loopback port. A request is parsed, recorded and passed
 * to the route set for its path, whose result becomes the answer; frames go to a single function
 * shared by all sockets. Routes, frame function and records can be reset between tests while the
 * server keeps its port. The functions at the end build answers: `responsesEvents` and
 * `messagesEvents` give plain objects, which `events` turns into a streamed body for a route to
 * return.
 */
export interface Sent {
  readonly path: string
  readonly query: Record<string, string>
  readonly headers: IncomingHttpHeaders
  /** JSON or a form. */
  readonly body: any
}

/** Gives a `Response`, a value to send as JSON, or nothing when it has answered by itself. */
export type Route = (request: Sent, response: ServerResponse) => unknown

export const startService = async () => {
  const routes = new Map<string, Route>()
  const requests: Array<Sent> = []
  const sockets: Array<{ readonly socket: WebSocket; readonly headers: IncomingHttpHeaders }> = []
  let onFrame: ((frame: any, socket: WebSocket) => void) | undefined

  const server = createServer(async (incoming, response) => {
    const { pathname: path, searchParams } = new URL(incoming.url!, "http://service")
    const text = await readText(incoming).catch(() => "")
    // A body that `parseRecord` gives nothing for is read as a form: `a=1&b=2` becomes `{ a: "1",
    // b: "2" }`, with text for values.
    const body = parseRecord(text) ?? Object.fromEntries(new URLSearchParams(text))
    const request = { path, query: Object.fromEntries(searchParams), headers: incoming.headers, body }
    // Recorded before the route runs, so a request to an unknown path is listed although it gets a
    // 404.
    requests.push(request)
    const given = await (routes.get(path) ?? (() => refuse(404)))(request, response)
    // Only undefined means that the route deals with `response` itself; null is still sent as
    // JSON.
    if (given === undefined) return
    const answer = given instanceof Response ? given : Response.json(given)
    response.writeHead(answer.status, Object.fromEntries(answer.headers)).end(await answer.text())
  }).listen(0, "127.0.0.1")
  // Asked at each handshake, so setting or removing the function later decides about new sockets
  // without a restart.
  const upgrades = new WebSocketServer({ server, verifyClient: () => onFrame !== undefined })
  upgrades.on("connection", (socket, { headers }) => {
    sockets.push({ socket, headers })
    // The function is looked up for each frame, so a new one also serves sockets that are already
    // open. With none set, frames are dropped unparsed.
    socket.on("message", (data) => onFrame?.(JSON.parse(`${data}`), socket))
  })
  await once(server, "listening")

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    sockets,
    on: (path: string, route: Route) => void routes.set(path, route),
    /** Without a function, WebSockets are refused. */
    onFrame: (answer: typeof onFrame) => {
      onFrame = answer
    },
    sentTo: (path: string) => requests.filter((request) => request.path === path),
    // Empties the arrays in place, because the caller holds the same ones.
    reset: () => {
      routes.clear()
      onFrame = undefined
      requests.length = 0
      for (const { socket } of sockets.splice(0)) socket.terminate()
    },
    close: () => {
      // `closeAllConnections` leaves out connections that were upgraded to WebSockets, so these
      // are ended one by one.
      for (const { socket } of sockets) socket.terminate()
      server.close().closeAllConnections()
    },
  }
}

export const refuse = (status: number, body: object = {}) => Response.json(body, { status })

/**
 * Only the middle part depends on the claims, and the signature is a fixed letter, so this suits
 * code that reads claims without verifying them.
 */
export const jwt = (claims: object) => `e30.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.x`

export const events = (list: ReadonlyArray<object>) =>
  new Response(list.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(""), {
    headers: { "content-type": "text/event-stream" },
  })

export type Said = string | { readonly tool: string; readonly input: object }

/**
 * Text takes five events, a tool call four: its arguments are already complete in the item, so no
 * delta is sent. The delta's `item_id` must equal the id of the message item.
 */
export const responsesEvents = (said: Said) => {
  const item =
    typeof said === "string"
      ? { type: "message", id: "msg" }
      : { type: "function_call", id: "fc", call_id: "call", name: said.tool, arguments: JSON.stringify(said.input) }
  return [
    { type: "response.created", response: { id: "resp", created_at: 0, model: "m" } },
    { type: "response.output_item.added", output_index: 0, item },
    ...(typeof said === "string" ? [{ type: "response.output_text.delta", item_id: "msg", delta: said }] : []),
    { type: "response.output_item.done", output_index: 0, item: { ...item, status: "completed" } },
    { type: "response.completed", response: { usage: { input_tokens: 10, output_tokens: 5 } } },
  ]
}

/**
 * Six events either way. A tool call opens with an empty input, and the real one follows as JSON
 * text in a single delta.
 */
export const messagesEvents = (said: Said) => {
  const [content_block, delta, stop_reason] =
    typeof said === "string"
      ? [{ type: "text", text: "" }, { type: "text_delta", text: said }, "end_turn"]
      : [
          { type: "tool_use", id: "call", name: said.tool, input: {} },
          { type: "input_json_delta", partial_json: JSON.stringify(said.input) },
          "tool_use",
        ]
  return [
    { type: "message_start", message: { id: "msg", usage: { input_tokens: 10 } } },
    { type: "content_block_start", index: 0, content_block },
    { type: "content_block_delta", index: 0, delta },
    { type: "content_block_stop", index: 0 },
    { type: "message_delta", delta: { stop_reason }, usage: { output_tokens: 5 } },
    { type: "message_stop" },
  ]
}
