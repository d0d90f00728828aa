// Where a route sends its requests.
import type { LLMRequest } from "../schema/request.ts"

type Query = Readonly<Record<string, string>>
type Input<Body> = { readonly request: LLMRequest; readonly body: Body }

export interface Endpoint<Body = any> {
  readonly baseURL?: string | undefined
  readonly path: string | ((input: Input<Body>) => string)
  readonly query?: Query | undefined
}

/**
 * Here `path` may be missing too, so that a route can change its address or its query alone.
 */
export type Patch<Body = any> = { readonly [Key in keyof Endpoint]?: Endpoint<Body>[Key] | undefined }

export const path = <Body>(path: Endpoint<Body>["path"], options?: Omit<Endpoint, "path">): Endpoint<Body> => ({
  ...options,
  path,
})

/**
 * An undefined field keeps the base's value, but an empty `baseURL` replaces it. Queries are
 * joined by name: `{ a: "1", b: "1" }` patched with `{ b: "2" }` gives a=1 and b=2.
 */
export const merge = <Body>(base: Endpoint<Body>, patch: Patch<Body>): Endpoint<Body> => ({
  baseURL: patch.baseURL ?? base.baseURL,
  path: patch.path ?? base.path,
  query: patch.query ? { ...base.query, ...patch.query } : base.query,
})

export const trimBaseUrl = (url: string) => url.replace(/\/+$/, "")

export const render = <Body>({ baseURL = "", path, query = {} }: Endpoint<Body>, input: Input<Body>): URL => {
  // Throws when the joined text is not an absolute URL, as with a missing `baseURL` and a path
  // like "/v1".
  const url = new URL(trimBaseUrl(baseURL) + (typeof path === "string" ? path : path(input)))
  // `set` replaces a parameter of the same name that the URL already has.
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value)
  return url
}
