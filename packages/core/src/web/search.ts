// One search at one of two hosted MCP services, for the tools of both generations: a single request without a session,
// answered as JSON or as an event stream.
import { Effect, Schema } from "effect"
import { type HttpClient, HttpClientRequest, HttpClientResponse, UrlParams } from "effect/http"
import { Flag } from "../flag/flag.ts"
import { InstallationVersion } from "../installation/version.ts"
import { checksum } from "../util/hash.ts"

export const NO_RESULTS = "No search results found. Please try a different query."

const KEY_PARAMETER = "exaApiKey"
const TIME_LIMIT = "25 seconds"

export type Provider = "exa" | "parallel"

/** Which services the user has switched on. */
export type Enabled = Readonly<Record<Provider, boolean>>

export const toProvider = (name: string | undefined) => (name === "exa" || name === "parallel" ? name : undefined)

/** Left to chance, sessions are spread over both services, and each keeps to its own. */
export const selectProvider = (sessionID: string, { exa, parallel }: Enabled, override?: Provider): Provider => {
  if (override) return override
  if (parallel) return "parallel"
  if (exa) return "exa"
  return Number.parseInt(checksum(sessionID) ?? "0", 36) % 2 === 0 ? "exa" : "parallel"
}

export interface Call {
  readonly url: string
  /** The service's name for its search. */
  readonly tool: string
  readonly args: Readonly<Record<string, unknown>>
  readonly headers?: Readonly<Record<string, string>>
}

export interface Query {
  readonly query: string
  readonly type?: string | undefined
  readonly numResults?: number | undefined
  readonly livecrawl?: string | undefined
  readonly contextMaxCharacters?: number | undefined
}

export const exa = (given: Query, key: string | undefined): Call => {
  const { query, type = "auto", numResults, livecrawl = "fallback", contextMaxCharacters } = given
  const url = Flag.ZODEZIDEZ_EXA_URL
  return {
    url: key ? `${url}${url.includes("?") ? "&" : "?"}${KEY_PARAMETER}=${encodeURIComponent(key)}` : url,
    tool: "web_search_exa",
    args: { query, type, numResults: numResults || 8, livecrawl, contextMaxCharacters },
  }
}

export const parallel = (
  { query, sessionID, model }: { query: string; sessionID: string; model?: string | undefined },
  key: string | undefined,
): Call => ({
  url: Flag.ZODEZIDEZ_PARALLEL_URL,
  tool: "web_search",
  args: { objective: query, search_queries: [query], session_id: sessionID, model_name: model },
  headers: { "User-Agent": `zodezidez/${InstallationVersion}`, ...(key && { Authorization: `Bearer ${key}` }) },
})

const McpResult = Schema.Struct({
  result: Schema.Struct({ content: Schema.Array(Schema.Struct({ type: Schema.String, text: Schema.String })) }),
})
const decodeResult = Schema.decodeUnknownEffect(Schema.fromJsonString(McpResult))

const parsePayload = Effect.fnUntraced(function* (payload: string) {
  const json = payload.trim()
  if (!json.startsWith("{")) return undefined
  const { result } = yield* decodeResult(json)
  return result.content.find(({ text }) => text !== "")?.text
})

/** The first text of an answer, if it has any. */
export const parseResponse = Effect.fn("WebSearchTool.parseResponse")(function* (body: string) {
  const events = body.split("\n").flatMap((line) => (line.startsWith("data: ") ? [line.slice("data: ".length)] : []))
  for (const payload of [body, ...events]) {
    const text = yield* parsePayload(payload)
    if (text !== undefined) return text
  }
  return undefined
})

/** The text for the model. */
export const search = (
  client: HttpClient.HttpClient,
  { url, tool, args, headers }: Call,
  readBody: (response: HttpClientResponse.HttpClientResponse) => Effect.Effect<Uint8Array, Error>,
) =>
  Effect.gen(function* () {
    if (!URL.canParse(url)) return yield* Effect.fail(new Error(`The address of ${tool} is not a URL`))
    const params = { name: tool, arguments: args }
    const request = HttpClientRequest.post(new URL(url), {
      headers: { Accept: "application/json, text/event-stream", ...headers },
    }).pipe(HttpClientRequest.bodyJsonUnsafe({ jsonrpc: "2.0", id: 1, method: "tools/call", params }))
    const response = yield* Effect.flatMap(client.execute(request), HttpClientResponse.filterStatusOk)
    return (yield* parseResponse(new TextDecoder().decode(yield* readBody(response)))) ?? NO_RESULTS
  }).pipe(
    // The client quotes the address in its messages and spans, and its errors hold the whole request.
    Effect.mapError(({ message }) => new Error(message)),
    Effect.updateService(UrlParams.CurrentRedactedNames, (names) => [...names, KEY_PARAMETER]),
    Effect.timeoutOrElse({ duration: TIME_LIMIT, orElse: () => Effect.fail(new Error(`${tool} request timed out`)) }),
  )
