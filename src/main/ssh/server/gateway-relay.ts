// Lets a remote server reach a gateway on this machine's loopback. Every user of the host can reach the forwarded port,
// so it ends at this relay, which passes the model list and, with the start's token, the rest of `/v1/`.
import { createHash, timingSafeEqual } from "node:crypto"
import http, { type IncomingMessage, type ServerResponse } from "node:http"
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

const digest = (text: string) => createHash("sha256").update(text).digest()
const isSame = (given: string, secret: string) => timingSafeEqual(digest(given), digest(secret))

function pass(request: IncomingMessage, response: ServerResponse, target: string, hasToken: boolean) {
  const { host, connection, authorization, ...headers } = request.headers
  const options = { method: request.method, headers: { ...headers, ...(hasToken && { authorization }) }, agent: false }
  const upstream = (target.startsWith("https:") ? https : http).request(target, options, (answer) => {
    const { connection, ...answerHeaders } = answer.headers
    response.writeHead(answer.statusCode ?? 502, answerHeaders).flushHeaders()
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
