// Passes a request on to the server of a workspace, and its answer back as it comes. It follows no redirect and has no time
// limit: a prompt takes as long as it takes.
import { fetch } from "@zodezidez/core/util/fetch"
import { Effect, Stream } from "effect"
import type { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import { transportError } from "../../control-plane/workspace-server.ts"
import * as ProxyUtil from "../proxy-util.ts"

/** The body arrives decoded, and leaves in pieces of its own. */
const stale = new Set([...ProxyUtil.HOP_BY_HOP, "content-encoding", "content-length"])

const hasBody = ({ method, headers, source }: HttpServerRequest) => {
  if (method === "GET" || method === "HEAD") return false
  if (source instanceof Request) return source.body !== null
  return "transfer-encoding" in headers || Number(headers["content-length"]) > 0
}

export const http = Effect.fnUntraced(
  function* (url: URL, extra: Readonly<Record<string, string>> | undefined, request: HttpServerRequest) {
    const { method } = request
    const body = hasBody(request) && { body: Stream.toReadableStream(request.stream), duplex: "half" as const }
    const sent = ProxyUtil.headers(request.headers, extra)
    // The scope is the request's, and ends when the client has its answer or has left.
    const signal = yield* Effect.abortSignal
    const answer = yield* Effect.tryPromise({
      try: () => fetch(url, { method, headers: sent, ...body, signal, redirect: "manual" }),
      catch: transportError,
    })

    const { status, statusText, body: received } = answer
    const headers = Object.fromEntries([...answer.headers].filter(([name]) => !stale.has(name)))
    const contentType = headers["content-type"]
    if (status >= 500) {
      const text = yield* Effect.promise(() => answer.text().catch(() => ""))
      // Without the query, which may hold a credential.
      const fields = { url: url.origin + url.pathname, method, status, body: text.slice(0, 2000) }
      yield* Effect.logError("workspace proxy upstream error", fields)
      return HttpServerResponse.text(text, {
        status,
        statusText,
        headers,
        contentType: contentType ?? "application/json",
      })
    }
    if (!received) return HttpServerResponse.empty({ status, statusText, headers })
    const stream = Stream.fromReadableStream({ evaluate: () => received, onError: transportError }).pipe(
      Stream.catch(({ message }) =>
        Stream.drain(Stream.fromEffect(Effect.logWarning("workspace proxy cut", { message }))),
      ),
    )
    return HttpServerResponse.stream(stream, { status, statusText, headers, contentType })
  },
  Effect.catchTag("WorkspaceTransportError", ({ message }) =>
    Effect.as(Effect.logWarning("workspace proxy failed", { message }), HttpServerResponse.empty({ status: 500 })),
  ),
)
