// Keeps other people's web pages out. A browser sends a page's request even when the page may not read the answer, and
// here a single request can start a project with its plugins, or a command.

import { type CorsOptions, isAllowedRequestOrigin } from "@zodezidez/server/origin"
import { Effect } from "effect"
import type { Headers } from "effect/http/Headers"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"

export interface Rules extends CorsOptions {
  /**
   * The loopback address of a server without a password. A page can give its own host name that address, and then calls
   * the server as if it were the page's own; the name in `Host` tells.
   */
  readonly loopback?: string | undefined
}

const localHosts = ["localhost", "127.0.0.1", "[::1]"]

/** Why a request is refused; nothing for one that may go on. */
export const refusal = ({ origin, host, "sec-fetch-site": site }: Headers, rules: Rules) => {
  if (!isAllowedRequestOrigin(origin, host, rules)) return `The server does not accept requests from ${origin}`
  if (!origin && site === "cross-site") return "The server does not accept requests from other sites"
  if (!rules.loopback || !host) return undefined
  const name = host.toLowerCase().replace(/:\d*$/, "")
  if (localHosts.includes(name) || name === rules.loopback) return undefined
  return `Without a password the server does not answer under the name ${host}`
}

export const foreignPages =
  (rules: Rules) =>
  <E, R>(handle: Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>) =>
    Effect.flatMap(HttpServerRequest, ({ headers }) => {
      const reason = refusal(headers, rules)
      return reason ? Effect.succeed(HttpServerResponse.text(reason, { status: 403 })) : handle
    })
