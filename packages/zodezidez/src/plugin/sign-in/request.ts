// The parts of a request to a provider, in whichever form an SDK package has given them.
import { USER_AGENT } from "@zodezidez/core/oauth/tokens"

export type Fetch = typeof globalThis.fetch
export type Target = Parameters<Fetch>[0]

export const urlOf = (target: Target) => (target instanceof Request ? target.url : String(target))

/** A plain map with names in lower case, without the headers that have no value. */
export const normalizeHeaders = (headers: RequestInit["headers"]): Record<string, string> => {
  const pairs = headers instanceof Headers || Array.isArray(headers) ? [...headers] : Object.entries(headers ?? {})
  return Object.fromEntries(
    pairs.flatMap(([name, value]) =>
      value === undefined || value === null ? [] : [[name!.toLowerCase(), `${value}`]],
    ),
  )
}

export const headersOf = (target: Target, init: RequestInit | undefined) => ({
  ...(target instanceof Request && normalizeHeaders(target.headers)),
  ...normalizeHeaders(init?.headers),
})

/** The same request with a sign-in's token in place of the placeholder key. */
export const withBearer = (target: Target, init: RequestInit | undefined, token: string): RequestInit => ({
  ...init,
  headers: { ...headersOf(target, init), authorization: `Bearer ${token}`, "user-agent": USER_AGENT },
})
