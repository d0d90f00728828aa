// The one place where the host makes a request of an agent server, local or tunnelled. It sets no time limit of its
// own and never retries.
import { fetch } from "@zodezidez/core/util/fetch"
import { formatApiError } from "../util/api-error.ts"
import { HttpError } from "../util/http-error.ts"
import { parseJson } from "../util/json.ts"
import { readBody } from "../util/read-body.ts"
import type { ServerHandle } from "./handle.ts"

const HEALTH_REQUEST_TIMEOUT_MS = 3000
/** More than the attachments of any chat: an SSH host could send without end. */
export const MAX_ANSWER_BYTES = 256 * 1024 * 1024

/** What it takes to call a server; a handle is one. */
export type ServerAddress = Pick<ServerHandle, "url" | "username" | "password" | "lost">

export interface RequestOptions {
  readonly method?: "GET" | "POST" | "PATCH" | "DELETE"
  /** Entries without a value are left out. */
  readonly query?: Readonly<Record<string, string | number | undefined>>
  /** Sent as JSON. */
  readonly body?: unknown
  readonly signal?: AbortSignal | undefined
}

/** The platform's own words, such as "fetch failed", would tell the user nothing. */
function explain(error: unknown, { lost }: ServerAddress) {
  if (error instanceof DOMException && error.name === "TimeoutError") {
    return new Error("Сервер агента не ответил вовремя. Проверьте связь и повторите попытку.", { cause: error })
  }
  if (!(error instanceof TypeError)) return error
  return lost?.aborted ? lost.reason : new Error("Нет связи с сервером агента", { cause: error })
}

export async function request(server: ServerAddress, path: string, options: RequestOptions = {}): Promise<Response> {
  const { method = "GET", query = {}, body, signal = null } = options
  const search = new URLSearchParams()
  for (const [name, value] of Object.entries(query)) if (value !== undefined) search.set(name, String(value))
  return fetch(`${server.url}${path}${search.size > 0 ? `?${search}` : ""}`, {
    method,
    signal,
    // An SSH host could name any address that this machine reaches.
    redirect: "error",
    headers: {
      Authorization: `Basic ${Buffer.from(`${server.username}:${server.password}`).toString("base64")}`,
      ...(body !== undefined && { "Content-Type": "application/json" }),
    },
    body: body === undefined ? null : JSON.stringify(body),
  }).catch((error: unknown) => {
    throw explain(error, server)
  })
}

export async function readJson(response: Response, server: ServerAddress): Promise<unknown> {
  const bytes = await readBody(response.body, MAX_ANSWER_BYTES).catch((error: unknown) => {
    throw explain(error, server)
  })
  return parseJson(bytes.toString())
}

/**
 * The body of a successful answer. It is read before the status is looked at, so the server's own 401, which has no
 * body, is no `HttpError` and signs nobody out.
 */
export async function readAnswer(response: Response, server: ServerAddress): Promise<unknown> {
  const body = await readJson(response, server)
  if (!response.ok) throw new HttpError(formatApiError(body), response.status)
  return body
}

export async function requestJson(server: ServerAddress, path: string, options?: RequestOptions): Promise<unknown> {
  return readAnswer(await request(server, path, options), server)
}

export async function healthCheck(server: ServerAddress): Promise<boolean> {
  for (const path of ["/api/health", "/global/health"]) {
    try {
      const response = await request(server, path, { signal: AbortSignal.timeout(HEALTH_REQUEST_TIMEOUT_MS) })
      await response.body?.cancel()
      if (response.ok) return true
    } catch {
      // A server that can't be reached is not healthy, which is all the caller asks.
    }
  }
  return false
}
