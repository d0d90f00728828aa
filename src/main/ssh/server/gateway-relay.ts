// Lets a remote server reach a gateway on this machine's loopback. Every user of the host can reach the forwarded port,
// so it ends at this relay, which passes the model list and, with the start's token, the rest of `/v1/`.
import { createHash, timingSafeEqual } from "node:crypto"
import http, { type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from "node:http"
import https from "node:https"
import { pipeline } from "node:stream"
import type { Connection } from "../connection/connection.ts"
import { TETHER_HEADER, tetherOf } from "./tether.ts"
import { createReverseTunnel, listenWhileOpen } from "./tunnel.ts"

export interface RelaySettings {
  readonly gatewayUrl: string
  readonly token: string
  readonly password: string
  /** The server has let go of its tether, so it has ended. */
  onServerGone(): void
}

/** No other header passes. `Trailer`, for one, makes Node throw, which would end the host. */
const REQUEST_HEADERS = [
  "accept",
  "accept-encoding",
  "content-encoding",
  "content-length",
  "content-type",
  "transfer-encoding",
  "user-agent",
  "x-velto-platform",
  "x-velto-desktop-version",
  "x-zodezidez-client",
  "x-zodezidez-project",
  "x-zodezidez-request",
  "x-zodezidez-session",
]
const ANSWER_HEADERS = [
  "cache-control",
  "content-encoding",
  "content-length",
  "content-type",
  "retry-after",
  "retry-after-ms",
  "x-request-id",
]

const pick = (headers: IncomingHttpHeaders, names: readonly string[]) =>
  Object.fromEntries(names.flatMap((name) => (headers[name] === undefined ? [] : [[name, headers[name]]])))

const digest = (text: string) => createHash("sha256").update(text).digest()
const isSame = (given: string, secret: string) => timingSafeEqual(digest(given), digest(secret))

function pass(request: IncomingMessage, response: ServerResponse, target: string, hasToken: boolean) {
  const headers = pick(request.headers, hasToken ? ["authorization", ...REQUEST_HEADERS] : REQUEST_HEADERS)
  const options = { method: request.method, headers, agent: false }
  const upstream = (target.startsWith("https:") ? https : http).request(target, options, (answer) => {
    response.writeHead(answer.statusCode ?? 502, pick(answer.headers, ANSWER_HEADERS)).flushHeaders()
    // A stream that breaks off breaks the answer off too, which is how the client learns of it.
    pipeline(answer, response, () => {})
  })
  upstream.on("error", () => (response.headersSent ? response.destroy() : response.writeHead(502).end()))
  response.on("close", () => upstream.destroy())
  request.pipe(upstream)
}

export function createGatewayRelay({ gatewayUrl, token, password, onServerGone }: RelaySettings) {
  const tether = tetherOf(password)
  return http.createServer((request, response) => {
    // Parsed, so that what is checked is what is sent on: without dot segments.
    const { pathname = "", search = "" } = URL.parse(request.url ?? "", "http://relay") ?? {}
    if (isSame(pathname, tether.path)) {
      response.on("close", onServerGone).writeHead(200, { [TETHER_HEADER]: tether.answer })
      return response.flushHeaders()
    }
    if (!pathname.startsWith("/v1/")) return void response.writeHead(404).end()
    const hasToken = token !== "" && isSame(request.headers.authorization ?? "", `Bearer ${token}`)
    const isOpenToAll = request.method === "GET" && pathname === "/v1/models"
    if (!hasToken && !isOpenToAll) return void response.writeHead(401).end()
    pass(request, response, `${gatewayUrl}${pathname}${search}`, hasToken)
  })
}

/** Answers the gateway's address as the host sees it. It lasts as long as the connection. */
export async function forwardGateway(connection: Connection, settings: RelaySettings): Promise<string> {
  const relayPort = await listenWhileOpen(createGatewayRelay(settings), connection)
  return `http://127.0.0.1:${await createReverseTunnel(connection, relayPort)}`
}
