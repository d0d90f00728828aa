// Turns a call of a route into an HTTP request.

export interface Input {
  /** Values for the parameters in the route's path. */
  readonly path?: Readonly<Record<string, string>>
  readonly query?: Readonly<Record<string, unknown>>
  /** Sent as JSON. */
  readonly body?: unknown
  readonly headers?: Readonly<Record<string, string>>
  readonly signal?: AbortSignal
}

export interface Target {
  readonly method: string
  /** With parameters as in `/session/:sessionID`. */
  readonly path: string
}

const DIRECTORY = "x-zodezidez-directory"

/** Callers know the thing that a route is about by `id`, whatever the server calls its first parameter. */
const fill = (path: string, values: Readonly<Record<string, string>> = {}) => {
  const first = path.indexOf(":")
  return path.replace(/:(\w+)/g, (parameter, name: string, at: number) => {
    const value = values[at === first && name.endsWith("ID") ? "id" : name]
    return value === undefined ? parameter : encodeURIComponent(value)
  })
}

const pairs = (key: string, value: unknown): ReadonlyArray<string> => {
  if (value === undefined || value === null) return []
  if (Array.isArray(value)) return value.flatMap((each) => pairs(key, each))
  if (typeof value !== "object") return [`${key}=${encodeURIComponent(String(value))}`]
  return Object.entries(value).flatMap(([name, each]) => pairs(`${key}[${name}]`, each))
}

const url = (baseUrl: string, path: string, { path: values, query = {} }: Input) => {
  const search = Object.entries(query).flatMap(([key, value]) => pairs(key, value))
  return `${baseUrl.replace(/\/$/, "")}${fill(path, values)}${search.length > 0 ? `?${search.join("&")}` : ""}`
}

const json = (body: unknown) =>
  JSON.stringify(body, (_, value) => (typeof value === "bigint" ? value.toString() : value))

export const directoryHeader = (directory: string) => ({ [DIRECTORY]: encodeURIComponent(directory) })

export const build = (baseUrl: string, { method, path }: Target, input: Input, defaults: Input["headers"]) => {
  const headers = new Headers({ "content-type": "application/json", ...defaults })
  for (const [name, value] of Object.entries(input.headers ?? {})) headers.set(name, value)
  const body = input.body === undefined ? undefined : json(input.body)
  if (!body) headers.delete("content-type")
  return new Request(url(baseUrl, path, input), { method, headers, body: body ?? null, signal: input.signal ?? null })
}

/**
 * Lets a request that only reads name the client's directory in its URL, unless the caller has put one there. A header
 * that names another directory stays a header: the server percent-decodes only that.
 */
export const rewrite = (request: Request, directory: string | undefined) => {
  const isRead = request.method === "GET" || request.method === "HEAD"
  if (!isRead || directory === undefined) return request
  if (request.headers.get(DIRECTORY) !== encodeURIComponent(directory)) return request
  const target = new URL(request.url)
  if (!target.searchParams.has("directory")) target.searchParams.set("directory", directory)
  const moved = new Request(target, request)
  moved.headers.delete(DIRECTORY)
  return moved
}
