// The provider plugins that need little more than their SDK package.
import { selectCopilotModel } from "../../provider/copilot-api.ts"
import { ANTHROPIC_BETA, attribution, CEREBRAS_INTEGRATION, lowerCaseAttribution } from "../../provider/headers.ts"
import { construct } from "../../provider/sdk/object.ts"
import { overlayRequest } from "../../provider.ts"
import { askForUsage, build, COMPATIBLE, disable, factoryOf, member } from "./member.ts"

const plain = (id: string, name = `@ai-sdk/${id}`) => member({ id, sdk: factoryOf(name) })

export const AlibabaPlugin = plain("alibaba")
export const CoherePlugin = plain("cohere")
export const DeepInfraPlugin = plain("deepinfra")
export const GatewayPlugin = plain("gateway")
export const GooglePlugin = plain("google")
export const GroqPlugin = plain("groq")
export const MistralPlugin = plain("mistral")
export const PerplexityPlugin = plain("perplexity")
export const TogetherAIPlugin = plain("togetherai")
export const VenicePlugin = plain("venice", "venice-ai-sdk-provider")

/**
 * The package decides, not the provider's id, so a provider under another id gets the same headers
 * and loses the same models. `headers` is a function, called anew for each provider that matches.
 */
const withHeaders = (id: string, own: string, headers: () => Record<string, string>, ...disabled: Array<string>) =>
  member({
    id,
    catalog: (record, name) => {
      if (name !== own) return
      overlayRequest(record.provider.request, { headers: headers() })
      disable(record, ...disabled)
    },
    sdk: factoryOf(own),
  })

export const AnthropicPlugin = withHeaders("anthropic", "@ai-sdk/anthropic", () => ANTHROPIC_BETA)
export const CerebrasPlugin = withHeaders("cerebras", "@ai-sdk/cerebras", () => CEREBRAS_INTEGRATION)
export const VercelPlugin = withHeaders("vercel", "@ai-sdk/vercel", lowerCaseAttribution)
/**
 * The ids at the end are models to be switched off; one that the provider lacks is skipped.
 */
export const OpenRouterPlugin = withHeaders(
  "openrouter",
  "@openrouter/ai-sdk-provider",
  attribution,
  "gpt-5-chat-latest",
  "openai/gpt-5-chat",
)

export const XAIPlugin = member({
  id: "xai",
  sdk: factoryOf("@ai-sdk/xai"),
  language: ({ sdk, model }) => construct(sdk, model.api.id, "responses"),
})

export const GithubCopilotPlugin = member({
  id: "github-copilot",
  catalog: (record) => {
    // Goes by the provider's id and not by the package, unlike the plugins above.
    if (record.provider.id === "github-copilot") disable(record, "gpt-5-chat-latest")
  },
  sdk: factoryOf("@ai-sdk/github-copilot"),
  // Only the two known values are passed on. Anything else becomes undefined, and
  // `selectCopilotModel` then gets no endpoint from the options.
  language: ({ sdk, model, options: { endpoint } }) =>
    selectCopilotModel(sdk, model.api.id, endpoint === "responses" || endpoint === "chat" ? endpoint : undefined),
})

export const OpenAICompatiblePlugin = member({
  id: "openai-compatible",
  // Leaves an SDK object that an earlier plugin made as it is. A longer name that contains the
  // compatible one matches too, but the plain package is what gets loaded. The usage option has to
  // be set before the build, and an explicit false stays false.
  sdk: ({ sdk, package: name, options }) => {
    if (sdk || !name.includes(COMPATIBLE)) return undefined
    askForUsage(options)
    return build(COMPATIBLE, options)
  },
})

/** Serves whatever no other plugin has, and installs the package if need be. */
export const DynamicProviderPlugin = member({
  id: "dynamic-provider",
  // It has to stand last in the list. It accepts any package name, so placed earlier it would
  // build with the unprepared options and the plugins after it would find an SDK object already
  // there.
  sdk: ({ sdk, package: name, options }) => (sdk ? undefined : build(name, options)),
})
