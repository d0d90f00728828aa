// Passes a request for the web UI on to the origin that hosts it.
import * as RequestUrl from "@zodezidez/server/request-url"
import { Effect, Record, Stream } from "effect"
import * as HttpBody from "effect/http/HttpBody"
import type * as HttpClient from "effect/http/HttpClient"
import * as HttpClientRequest from "effect/http/HttpClientRequest"
import type { HttpMethod } from "effect/http/HttpMethod"
import type { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as ProxyUtil from "../proxy-util.ts"
import { cspForHtml, DEFAULT_POLICY } from "./policy.ts"

/** These may carry this server's password; `referer` does when the page was opened with it in its address. */
const credentials = ["authorization", "cookie", "referer"]
/** The body arrives unpacked, so these no longer describe it. */
const framing = ["content-encoding", "content-length", "transfer-encoding"]

const without = (headers: Readonly<Record<string, string>>, names: ReadonlyArray<string>) =>
  Record.filter(headers, (_, name) => !names.includes(name))

const bodyOf = ({ method, headers, stream }: HttpServerRequest) => {
  if (method === "GET" || method === "HEAD") return HttpBody.empty
  const length = headers["content-length"]
  return HttpBody.stream(stream, headers["content-type"], length === undefined ? undefined : Number(length))
}

export const serveHostedUI = Effect.fnUntraced(function* (
  request: HttpServerRequest,
  http: HttpClient.HttpClient,
  origin: string,
) {
  // Not resolved against the origin: a path that begins with two slashes would name another host.
  const url = new URL("/", origin)
  url.pathname = RequestUrl.path(request.url)
  const sent = without(ProxyUtil.headers(request.headers), credentials)
  const upstream = yield* http.execute(
    HttpClientRequest.make(request.method as HttpMethod)(url, { headers: sent, body: bodyOf(request) }),
  )

  const contentType = upstream.headers["content-type"]
  const answer = (policy: string) => ({
    status: upstream.status,
    contentType,
    headers: { ...without(upstream.headers, framing), "content-security-policy": policy },
  })
  if (contentType?.includes("text/html")) {
    const html = yield* upstream.text
    return HttpServerResponse.text(html, answer(cspForHtml(html)))
  }
  // The status has gone out by then, so a body that breaks off can only end early.
  return HttpServerResponse.stream(Stream.ignore(upstream.stream), answer(DEFAULT_POLICY))
}, Effect.orDie)
