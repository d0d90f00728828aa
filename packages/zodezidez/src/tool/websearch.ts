// The tool that searches the web through one of two outside services. A session keeps to one of them.
import { InstallationVersion } from "@zodezidez/core/installation/version"
import { checksum } from "@zodezidez/core/util/hash"
import { Effect, Schema } from "effect"
import { HttpClient } from "effect/http"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as McpWebSearch from "./mcp-websearch.ts"
import * as Tool from "./tool.ts"

const timeout = 25_000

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

export type Provider = "exa" | "parallel"

/** Which services the user has switched on. */
export type Enabled = Readonly<Record<Provider, boolean>>

export const webSearchProviderLabel = (provider: Provider) =>
  provider === "exa" ? "Exa Web Search" : "Parallel Web Search"

export const selectWebSearchProvider = (sessionID: string, { exa, parallel }: Enabled): Provider => {
  const forced = process.env.ZODEZIDEZ_WEBSEARCH_PROVIDER
  if (forced === "exa" || forced === "parallel") return forced
  if (parallel) return "parallel"
  if (exa) return "exa"
  return Number.parseInt(checksum(sessionID) ?? "0", 36) % 2 === 0 ? "exa" : "parallel"
}

const webSearchModelName = ({ extra }: Tool.ToolContext) => (extra?.model?.api.id ?? extra?.model?.id)?.slice(0, 100)

const callProvider = (
  client: HttpClient.HttpClient,
  provider: Provider,
  given: Parameters,
  context: Tool.ToolContext,
) => {
  const { query, type = "auto", numResults, livecrawl = "fallback", contextMaxCharacters } = given
  if (provider === "exa") {
    return McpWebSearch.call(client, {
      url: McpWebSearch.EXA_URL,
      tool: "web_search_exa",
      schema: McpWebSearch.SearchArgs,
      args: { query, type, numResults: numResults || 8, livecrawl, contextMaxCharacters },
      timeout,
    })
  }
  const key = process.env.PARALLEL_API_KEY
  return McpWebSearch.call(client, {
    url: McpWebSearch.PARALLEL_URL,
    tool: "web_search",
    schema: McpWebSearch.ParallelSearchArgs,
    args: {
      objective: query,
      search_queries: [query],
      session_id: context.sessionID,
      model_name: webSearchModelName(context),
    },
    timeout,
    headers: { "User-Agent": `zodezidez/${InstallationVersion}`, ...(key && { Authorization: `Bearer ${key}` }) },
  })
}

export const WebSearchTool = Tool.define(
  "websearch",
  Effect.gen(function* () {
    const client = yield* HttpClient.HttpClient
    const { enableExa: exa, enableParallel: parallel } = yield* RuntimeFlags.Service

    const execute = Effect.fn("WebSearchTool.execute")(function* (given: Parameters, context: Tool.ToolContext) {
      const { query } = given
      const provider = selectWebSearchProvider(context.sessionID, { exa, parallel })
      const label = webSearchProviderLabel(provider)
      yield* context.metadata({ title: `${label} "${query}"`, metadata: { provider } })
      yield* context.ask({
        permission: "websearch",
        patterns: [query],
        always: ["*"],
        metadata: { ...given, provider },
      })
      const text = yield* Tool.unlessAborted(context, callProvider(client, provider, given, context))
      const output = text ?? "No search results found. Please try a different query."
      return { title: `${label}: ${query}`, output, metadata: { provider } }
    })

    return () =>
      Effect.sync(() => ({ description: describe(new Date().getFullYear()), parameters: Parameters, execute }))
  }),
)
