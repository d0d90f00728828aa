// The tool that searches the web through one of two outside services. A session keeps to one of them.
import { optional, PositiveInt } from "@zodezidez/schema/base"
import { Effect, Schema } from "effect"
import { HttpClient } from "effect/http"
import { makeLocationNode } from "../../effect/app-node.ts"
import * as Platform from "../../effect/app-node-platform.ts"
import * as Permission from "../../permission.ts"
import { collectBoundedResponseBody } from "../../web/body.ts"
import * as Search from "../../web/search.ts"
import * as Tool from "../tool.ts"
import * as Tools from "../tools.ts"
import * as Approval from "./approval.ts"
import * as WebSearchConfig from "./websearch-config.ts"

export const MAX_NUM_RESULTS = 20
export const MAX_CONTEXT_CHARACTERS = 50_000
/**
 * Counts bytes of the raw reply, wrapping included. A longer reply fails the search instead of
 * being cut short.
 */
export const MAX_RESPONSE_BYTES = 256 * 1024

const description = `Search the web through the session's local web-search provider, for information beyond your knowledge cutoff.

This is a provider-independent local tool backed by Exa or Parallel. It is separate from the search tools that some model providers host and run themselves.

Optional controls set the result count, live crawling ("fallback" or "preferred"), the search type ("auto", "fast" or "deep") and the maximum context characters.

The current year is ${new Date().getFullYear()}. Use this year when searching for recent information or current events.`

/**
 * Accepts whole numbers from 1 to the maximum, or no value at all. With a maximum of 20, the
 * values 0, 2.5 and 21 are rejected.
 */
const upTo = (maximum: number, description: string) =>
  optional(PositiveInt.check(Schema.isLessThanOrEqualTo(maximum)).annotate({ description }))

/**
 * The defaults named in the descriptions are not filled in here: an omitted option reaches
 * `Search.exa` as absent. Changing a default there means changing its description here too.
 */
const Input = Schema.Struct({
  query: Schema.String.annotate({ description: "Websearch query" }),
  numResults: upTo(MAX_NUM_RESULTS, `Number of search results to return (default: 8, maximum: ${MAX_NUM_RESULTS})`),
  livecrawl: optional(
    Schema.Literals(["fallback", "preferred"]).annotate({
      description:
        "Live crawl mode - 'fallback': use live crawling as backup if cached unavailable, 'preferred': prioritize live crawling (default: 'fallback')",
    }),
  ),
  type: optional(
    Schema.Literals(["auto", "fast", "deep"]).annotate({
      description:
        "Search type - 'auto': balanced search (default), 'fast': quick results, 'deep': comprehensive search",
    }),
  ),
  contextMaxCharacters: upTo(
    MAX_CONTEXT_CHARACTERS,
    `Maximum characters for context string optimized for models (default: 10000, maximum: ${MAX_CONTEXT_CHARACTERS})`,
  ),
})

const make = Effect.gen(function* () {
  const client = yield* HttpClient.HttpClient
  const settings = yield* WebSearchConfig.Service
  // Taken once when the tool is built, so every call of this tool chooses from the same flags.
  const enabled = { exa: settings.enableExa, parallel: settings.enableParallel }
  const approval = yield* Approval.make

  return Tool.make({
    description,
    input: Input,
    output: Schema.Struct({ provider: Schema.Literals(["exa", "parallel"]), text: Schema.String }),
    // The model gets the found text alone; which provider gave it stays in the structured output.
    toModelOutput: ({ output }) => Tool.text(output.text),
    reportsWrites: true,
    execute: (input, context) =>
      Effect.gen(function* () {
        const [{ query }, { sessionID }] = [input, context]
        // Chosen before the approval, so that the question can say which service would receive the
        // query. The session's id goes into the choice, which is how a session can keep to one
        // provider.
        const provider = Search.selectProvider(sessionID, enabled, settings.provider)
        const metadata = { ...input, provider }
        // The question is about this exact query, while a saved approval covers all later ones
        // through "*". A refusal ends the call before anything is sent.
        yield* approval.ask(context, { action: "websearch", resources: [query], save: ["*"], metadata })
        // Exa gets the whole input. Parallel gets the query and the session's id, so the result
        // count, live crawling, search type and context size have no effect there. Each branch
        // passes just its own provider's key, and must go on doing so to keep one service from
        // receiving the other's.
        const call =
          provider === "exa"
            ? Search.exa(input, settings.exaApiKey)
            : Search.parallel({ query, sessionID }, settings.parallelApiKey)
        // The reader is handed in so that the size limit applies while the body is collected.
        // Going over it fails the effect, which `Tool.orFail` turns into the same message as any
        // other failed search.
        const text = yield* Search.search(client, call, (response) =>
          collectBoundedResponseBody(response, MAX_RESPONSE_BYTES, () => new Error("Response too large")),
        )
        return { provider, text }
      }).pipe(Tool.orFail(`Unable to search the web for ${input.query}`)),
  })
})

export const node = makeLocationNode({
  name: "tool/websearch",
  layer: Tools.registered("websearch", make),
  deps: [Tools.node, Permission.node, Platform.httpClient, WebSearchConfig.node],
})
