// OpenRouter's models, over Chat Completions with a few fields of its own.
import { Effect, Schema } from "effect"
import { fromRequest, OpenAIChatBody } from "../protocols/openai-chat/request.ts"
import * as OpenAIChat from "../protocols/openai-chat.ts"
import { JsonObject } from "../protocols/shared.ts"
import { bearer } from "../route/auth-options.ts"
import * as Endpoint from "../route/endpoint.ts"
import * as Framing from "../route/framing.ts"
import * as Protocol from "../route/protocol.ts"
import { Route } from "../route/route.ts"
import type { LLMRequest } from "../schema/request.ts"
import { isRecord } from "../utils/record.ts"
import { configured, singleRoute } from "./facade.ts"
import { profiles } from "./openai-compatible-profile.ts"

export const profile = profiles.openrouter

/**
 * The rest record admits fields that Chat Completions does not name, such as `usage` and
 * `reasoning`. The finished body is checked against this schema before it is sent.
 */
const OpenRouterBody = Schema.StructWithRest(OpenAIChatBody, [JsonObject])

/**
 * Values of an unexpected type are left out without an error: `usage: true` becomes `{ include:
 * true }`, a record is sent as it is, and `usage: false` or `reasoning: "x"` adds nothing.
 */
const bodyOptions = (request: LLMRequest) => {
  const { usage, reasoning, promptCacheKey } = request.providerOptions?.openrouter ?? {}
  return {
    ...(usage === true && { usage: { include: true } }),
    ...(isRecord(usage) && { usage }),
    ...(isRecord(reasoning) && { reasoning }),
    ...(typeof promptCacheKey === "string" && { prompt_cache_key: promptCacheKey }),
  }
}

export const protocol = Protocol.make({
  id: "openrouter-chat",
  body: {
    schema: OpenRouterBody,
    // The extra fields are spread last, so they would replace fields of the same name that the
    // Chat Completions body already has.
    from: (request) => Effect.map(fromRequest(request), (body) => ({ ...body, ...bodyOptions(request) })),
  },
  stream: OpenAIChat.protocol.stream,
})

/**
 * Made anew, unlike the routes that derive from another with `with`, because the body has its own
 * protocol. Path and stream decoding are still those of Chat Completions.
 */
export const route = Route.make({
  id: "openrouter",
  provider: profile.provider,
  protocol,
  endpoint: Endpoint.path(OpenAIChat.PATH, { baseURL: profile.baseURL }),
  framing: Framing.sse,
})
export const routes = [route]

export const configure = singleRoute((options) => configured(route, options, bearer(options, "OPENROUTER_API_KEY")))
export const provider = configure()
export const { id, model } = provider
