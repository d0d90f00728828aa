// The ways to reach a remote MCP server.
import { SSEClientTransport, SseError } from "@modelcontextprotocol/sdk/client/sse.js"
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js"
import type { FetchLike } from "@modelcontextprotocol/sdk/shared/transport.js"
import { fetch as patientFetch } from "@zodezidez/core/util/fetch"
import type { McpOAuthProvider } from "./oauth-provider.ts"

type ServerHeaders = Readonly<Record<string, string>>

/**
 * The library sends the server's headers along to wherever a sign-in leads. They often hold a key that is meant for the
 * server alone.
 */
export const withoutForeignHeaders = (
  server: URL,
  headers: ServerHeaders,
  url: string | URL,
  init: RequestInit = {},
) => {
  // A `Headers` object is the MCP library's own, and holds none of the configured headers.
  if (new URL(url).origin === server.origin || init.headers instanceof Headers) return init
  const others = Object.entries({ ...init.headers }).filter(([name, value]) => headers[name] !== value)
  return { ...init, headers: Object.fromEntries(others) }
}

const isRefresh = ({ body }: RequestInit) =>
  body instanceof URLSearchParams && body.get("grant_type") === "refresh_token"

const refreshes = new Map<string, Promise<Response>>()

/**
 * A refresh token is often good for one use only, and the connections of several projects may trade the same one at once.
 * They share its answer, as does one that comes a moment too late.
 */
const refresh = async (url: string | URL, init: RequestInit) => {
  const key = `${url} ${init.body}`
  const known = refreshes.get(key)
  if (known) return (await known).clone()
  const answer = fetch(url, init)
  refreshes.set(key, answer)
  const forget = () => void refreshes.delete(key)
  answer.then(({ ok }) => (ok ? setTimeout(forget, 10_000).unref() : forget()), forget)
  return (await answer).clone()
}

const optionsFor = (server: URL, headers: ServerHeaders, provider: McpOAuthProvider | undefined) => {
  const send: FetchLike = (url, init) => {
    const request = withoutForeignHeaders(server, headers, url, init)
    if (isRefresh(request)) return refresh(url, request)
    // The steps of a sign-in come without a signal, so nobody would end them.
    return request.signal ? patientFetch(url, request) : fetch(url, request)
  }
  return { requestInit: { headers }, fetch: send, ...(provider && { authProvider: provider }) }
}

export const streamableHttp = (server: URL, headers: ServerHeaders = {}, provider?: McpOAuthProvider) =>
  new StreamableHTTPClientTransport(server, optionsFor(server, headers, provider))

/** The older way, for servers that know no other. A session ends with its stream, which the library would only reopen. */
export const serverSentEvents = (server: URL, headers: ServerHeaders = {}, provider?: McpOAuthProvider) => {
  const transport = new SSEClientTransport(server, optionsFor(server, headers, provider))
  transport.onerror = (error) => {
    if (error instanceof SseError) void transport.close()
  }
  return transport
}
