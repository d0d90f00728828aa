// The tool that searches the web through one of two outside services. A session keeps to one of them.
import { readBody } from "@zodezidez/core/web/page"
import * as Search from "@zodezidez/core/web/search"
import { Effect, Schema } from "effect"
import { HttpClient } from "effect/http"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as Tool from "./tool.ts"

/**
 * Read once, when the module loads; a later change of the variable has no effect, while the key of
 * the other service is read at each call.
 */
const exaKey = process.env.EXA_API_KEY

/**
 * The year goes into the text three times: 2030 gives "AI news 2030" as the good example and "AI
 * news 2029" as the bad one.
 */
const describe = (
  year: number,
) => `- Searches the web in real time through the session's web search provider, and can return the contents of pages
- Gives current information on recent events and data
- Supports a configurable number of results, and returns the content of the most relevant sites
- Use this tool for information past your knowledge cutoff
- Each search is performed in one call

Usage notes:
  - Live crawl modes: 'fallback' (when nothing is cached) and 'preferred' (crawl first)
  - Search types: 'auto' (balanced), 'fast' (quick results) and 'deep' (thorough search)
  - The length of the returned context is configurable
  - Domain filtering and advanced search options are available

The current year is ${year}. You must use this year when you search for recent information or current events.
- Example: when the user asks for "the latest AI news", search for "AI news ${year}", not "AI news ${year - 1}"`

/**
 * The defaults named in the descriptions are for the model to read; decoding does not fill them
 * in, so a value that was left out reaches the call as undefined.
 */
const Parameters = Schema.Struct({
  query: Schema.String.annotate({ description: "Websearch query" }),
  numResults: Schema.optional(
    Schema.Finite.annotate({ description: "Number of search results to return (default: 8)" }),
  ),
  livecrawl: Schema.optional(
    Schema.Literals(["fallback", "preferred"]).annotate({
      description:
        "Live crawl mode - 'fallback': crawl when nothing is cached, 'preferred': crawl first (default: 'fallback')",
    }),
  ),
  type: Schema.optional(
    Schema.Literals(["auto", "fast", "deep"]).annotate({
      description: "Search type - 'auto': balanced (default), 'fast': quick results, 'deep': thorough search",
    }),
  ),
  contextMaxCharacters: Schema.optional(
    Schema.Finite.annotate({
      description: "Maximum characters for context string optimized for LLMs (default: 10000)",
    }),
  ),
})
type Parameters = typeof Parameters.Type

export const webSearchProviderLabel = (provider: Search.Provider) =>
  provider === "exa" ? "Exa Web Search" : "Parallel Web Search"

/**
 * The environment is read at each call and handed on as a wish beside the switches; the session's
 * id lets the choice stay the same from one search to the next without anything being stored.
 */
export const selectWebSearchProvider = (sessionID: string, enabled: Search.Enabled) =>
  Search.selectProvider(sessionID, enabled, Search.toProvider(process.env.ZODEZIDEZ_WEBSEARCH_PROVIDER))

/**
 * Prefers the id that the model has at its API, and cuts it to 100 characters. Without a model the
 * result is undefined.
 */
const webSearchModelName = ({ extra }: Tool.ToolContext) => (extra?.model?.api.id ?? extra?.model?.id)?.slice(0, 100)

/**
 * Exa gets all that the model gave. Parallel gets the query, the session and the model's name, so
 * the number of results, crawl mode, search type and context length do not count there.
 */
const toCall = (provider: Search.Provider, given: Parameters, context: Tool.ToolContext) => {
  if (provider === "exa") return Search.exa(given, exaKey)
  const search = { query: given.query, sessionID: context.sessionID, model: webSearchModelName(context) }
  return Search.parallel(search, process.env.PARALLEL_API_KEY)
}

export const WebSearchTool = Tool.define(
  "websearch",
  Effect.gen(function* () {
    const client = yield* HttpClient.HttpClient
    // The switches are taken when the tool is set up, not at each search.
    const { enableExa: exa, enableParallel: parallel } = yield* RuntimeFlags.Service

    const execute = Effect.fn("WebSearchTool.execute")(function* (given: Parameters, context: Tool.ToolContext) {
      const { query } = given
      const provider = selectWebSearchProvider(context.sessionID, { exa, parallel })
      const label = webSearchProviderLabel(provider)
      // Set before the question, so that the call already shows its service and query while the
      // user decides.
      yield* context.metadata({ title: `${label} "${query}"`, metadata: { provider } })
      // The pattern is the query itself, and the metadata name the service, so the user sees what
      // would be sent and to whom.
      yield* context.ask({
        permission: "websearch",
        patterns: [query],
        always: ["*"],
        metadata: { ...given, provider },
      })
      const call = toCall(provider, given, context)
      // The call is sent only here, after the permission. An abort ends it even in the middle of
      // the body, and readBody keeps an answer from growing past the size limit.
      const output = yield* Tool.unlessAborted(context, Search.search(client, call, readBody))
      return { title: `${label}: ${query}`, output, metadata: { provider } }
    })

    // A function instead of a finished tool, so that the year is read when the tool is set up and
    // not when the module loads.
    return () =>
      Effect.sync(() => ({ description: describe(new Date().getFullYear()), parameters: Parameters, execute }))
  }),
)
