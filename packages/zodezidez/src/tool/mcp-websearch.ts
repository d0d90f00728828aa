// One search at a hosted MCP service: a single request without a session, answered as JSON or as an event stream.
import { Flag } from "@zodezidez/core/flag/flag"
import { Effect, Schema } from "effect"
import { type HttpClient, HttpClientRequest, HttpClientResponse, UrlParams } from "effect/http"
import * as Tool from "./tool.ts"
import { readBody } from "./webfetch/body.ts"

/**
 * Used both to build the address and to redact it in `call`. The two must agree, or the key would
 * show up in spans.
 */
const KEY_PARAMETER = "exaApiKey"

/**
 * Without a key, or with an empty one, the address stays as it is. With the key `a b`, `/mcp`
 * becomes `/mcp?exaApiKey=a%20b`, and `/mcp?x=1` becomes `/mcp?x=1&exaApiKey=a%20b`.
 */
const withKey = (url: string, key: string | undefined) =>
  key ? `${url}${url.includes("?") ? "&" : "?"}${KEY_PARAMETER}=${encodeURIComponent(key)}` : url

/**
 * Computed once when the module loads, so a later change of the environment has no effect.
 */
export const EXA_URL = withKey(Flag.ZODEZIDEZ_EXA_URL, process.env.EXA_API_KEY)
export const PARALLEL_URL = Flag.ZODEZIDEZ_PARALLEL_URL

/**
 * The field names are sent as they stand in the request's `arguments`, so renaming one changes
 * what the service receives.
 */
export const SearchArgs = Schema.Struct({
  query: Schema.String,
  type: Schema.String,
  numResults: Schema.Finite,
  livecrawl: Schema.String,
  contextMaxCharacters: Schema.optional(Schema.Finite),
})

export const ParallelSearchArgs = Schema.Struct({
  objective: Schema.String,
  search_queries: Schema.Array(Schema.String),
  session_id: Schema.String,
  model_name: Schema.optional(Schema.String),
})

const McpResult = Schema.Struct({
  result: Schema.Struct({ content: Schema.Array(Schema.Struct({ type: Schema.String, text: Schema.String })) }),
})
/**
 * An object without `result.content`, such as a JSON-RPC error, fails to decode and so fails the
 * search.
 */
const decodeResult = Schema.decodeUnknownEffect(Schema.fromJsonString(McpResult))

const parsePayload = Effect.fnUntraced(function* (payload: string) {
  const json = payload.trim()
  // Text that isn't a JSON object is passed over instead of failing. That lets `parseResponse` try
  // the whole body first, even when it is an event stream.
  if (!json.startsWith("{")) return undefined
  const { result } = yield* decodeResult(json)
  // Empty texts are skipped, so an answer that has nothing else counts as having no text.
  return result.content.find(({ text }) => text !== "")?.text
})

/** The first text of an answer, if it has any. */
export const parseResponse = Effect.fn("McpWebSearch.parseResponse")(function* (body: string) {
  // Keeps what follows `data: ` in an event stream. A carriage return left at the end of a line is
  // trimmed in `parsePayload`.
  const events = body.split("\n").flatMap((line) => (line.startsWith("data: ") ? [line.slice("data: ".length)] : []))
  // A plain JSON answer is found in `body` itself. For a stream, `body` gives nothing and the
  // events are tried in order; the first text ends the loop, so later events aren't decoded.
  for (const payload of [body, ...events]) {
    const text = yield* parsePayload(payload)
    if (text !== undefined) return text
  }
  return undefined
})

export interface Call<Args> {
  readonly url: string
  /** The service's name for its search. */
  readonly tool: string
  readonly schema: Schema.Codec<Args, unknown>
  readonly args: Args
  /** For the whole answer, in milliseconds. */
  readonly timeout: number
  /**
   * Spread after the default `Accept` header, so an entry of that name replaces it.
   */
  readonly headers?: Readonly<Record<string, string>>
}

export const call = <Args>(client: HttpClient.HttpClient, { url, tool, schema, args, timeout, headers }: Call<Args>) =>
  Effect.gen(function* () {
    // `new URL` below would throw for such an address, which Effect treats as a defect and not as
    // a failure that callers can handle.
    if (!URL.canParse(url)) return yield* Tool.fail(`The address of ${tool} is not a URL`)
    const params = { name: tool, arguments: yield* Schema.encodeEffect(schema)(args) }
    const request = HttpClientRequest.post(new URL(url), {
      headers: { Accept: "application/json, text/event-stream", ...headers },
    }).pipe(HttpClientRequest.bodyJsonUnsafe({ jsonrpc: "2.0", id: 1, method: "tools/call", params }))
    // A status outside the 2xx range fails here, before the body is read.
    const response = yield* Effect.flatMap(client.execute(request), HttpClientResponse.filterStatusOk)
    return yield* parseResponse(new TextDecoder().decode(yield* readBody(response)))
  }).pipe(
    // The client quotes the address in its messages and spans, and its errors hold the whole request.
    Effect.mapError(({ message }) => new Error(message)),
    Effect.updateService(UrlParams.CurrentRedactedNames, (names) => [...names, KEY_PARAMETER]),
    Effect.timeoutOrElse({ duration: timeout, orElse: () => Tool.fail(`${tool} request timed out`) }),
  )
