// The plugin of the provider "github-copilot": its models are those that the account may use, and each request carries
// the stored token and says who started it.
import { USER_AGENT } from "@zodezidez/core/oauth/tokens"
import { fetch as platformFetch } from "@zodezidez/core/util/fetch"
import type { Credential, Model, Part, PluginInput, UserMessage } from "@zodezidez-ai/plugin"
import type { InternalPlugin } from "../sign-in/host.ts"
import { type Fetch, headersOf, normalizeHeaders, urlOf } from "../sign-in/request.ts"
import { base } from "./addresses.ts"
import { classify } from "./classify.ts"
import { method } from "./method.ts"
import * as CopilotModels from "./models.ts"

const id = "github-copilot"
const API_VERSION = "2026-06-01"
/**
 * In order of preference: the small model is the first of these that Copilot publishes for the
 * account.
 */
const UTILITY_MODELS = ["gpt-5.4-nano", "gpt-4.1", "gpt-4o", "gpt-4o-mini"]

/** The catalogue's models, for when Copilot's own list is not to be had. */
const fix = (models: Record<string, Model>, url: string) =>
  Object.fromEntries(
    Object.entries(models).map(([key, model]) => [
      key,
      { ...model, api: { ...model.api, url, npm: "@ai-sdk/github-copilot" } },
    ]),
  )

/**
 * Takes the function and not a credential, so each request carries the token that is stored at
 * that moment.
 */
const copilotFetch =
  (getAuth: () => Promise<Credential | undefined>): Fetch =>
  async (target, init) => {
    const credential = await getAuth()
    if (credential?.type !== "oauth") return platformFetch(target, init)
    const { isAgent, isVision } = classify(urlOf(target), init?.body)
    // The key header is left out, since the token below takes its place.
    const { "x-api-key": _, ...given } = headersOf(target, init)
    // The order of the fields matters. An "x-initiator" that the request already has, such as
    // "agent" from the "chat.headers" hook, replaces the guess made from the body. The fields
    // after the given ones replace theirs, so a caller can't change the token.
    const headers = {
      "x-initiator": isAgent ? "agent" : "user",
      ...given,
      "user-agent": USER_AGENT,
      authorization: `Bearer ${credential.refresh}`,
      "openai-intent": "conversation-edits",
      ...(isVision && { "copilot-vision-request": "true" }),
    }
    return platformFetch(target, { ...init, headers })
  }

const isOfCompaction = (part: Part & { readonly [field: string]: any }) =>
  part.type === "compaction" || (part.type === "text" && part.synthetic && part.metadata?.compaction_continue === true)

/** Summaries and subagents speak in the user's role. After a look-up that fails, the request's body decides. */
const isAgentsOwn = async ({ client, directory }: PluginInput, sessionID: string, message: UserMessage) => {
  const query = { directory }
  const path = { id: message.sessionID, messageID: message.id }
  // A failed look-up becomes undefined and counts as no evidence, so it never stops the request.
  const stored = await client.session.message({ path, query }).catch(() => undefined)
  if (stored?.data?.parts?.some(isOfCompaction)) return true
  // A session with a parent belongs to a subagent.
  const session = await client.session.get({ path: { id: sessionID }, query }).catch(() => undefined)
  return Boolean(session?.data?.parentID)
}

/**
 * Each plugin instance keeps its own list: the models function fills it and the small-model hook
 * reads it, so that hook finds nothing until a list has been fetched.
 */
export const CopilotAuthPlugin: InternalPlugin = (input, host) => {
  /** Also those that are not offered to the user. */
  let published: Record<string, Model> = {}
  return {
    provider: {
      id,
      models: async (provider, { auth }) => {
        if (auth?.type !== "oauth") {
          // Signed out, the former account's models must not be picked as the small model.
          published = {}
          return fix(provider.models, base())
        }
        const url = base(auth.enterpriseUrl)
        const headers = {
          ...normalizeHeaders(provider.options.headers),
          authorization: `Bearer ${auth.refresh}`,
          "user-agent": USER_AGENT,
          "x-github-api-version": API_VERSION,
        }
        // A failure is only reported. The list is then missing, and the catalogue's models are
        // used at the account's address.
        const list = await CopilotModels.get(url, headers, provider.models).catch((error) =>
          host.warn("failed to list the models of GitHub Copilot", error),
        )
        published = list?.models ?? {}
        if (!list) return fix(provider.models, url)
        // Compared by Copilot's own id, because the catalogue's key for a model may differ from
        // it.
        return Object.fromEntries(Object.entries(published).filter(([, { api }]) => list.pickerEnabled.has(api.id)))
      },
    },
    auth: {
      provider: id,
      methods: [method(host)],
      loader: async (getAuth) =>
        (await getAuth())?.type === "oauth" ? { apiKey: "", fetch: copilotFetch(getAuth) } : {},
    },
    "chat.params": ({ model }, output) => {
      // Looks for the name inside the id, so providers with a longer id that contains it are
      // served too.
      if (!model.providerID.includes(id)) return
      if (model.api.id.includes("gpt")) output.maxOutputTokens = undefined
      // These are the models that the list showed to speak the Messages API.
      if (model.api.npm === "@ai-sdk/anthropic") output.options.toolStreaming = false
    },
    "chat.headers": async ({ model, agent, sessionID, message }, { headers }) => {
      if (!model.providerID.includes(id)) return
      headers["X-GitHub-Api-Version"] = API_VERSION
      if (agent === "title") headers["X-Interaction-Type"] = "agent-session-name-generation"
      if (model.api.npm === "@ai-sdk/anthropic") headers["anthropic-beta"] = "interleaved-thinking-2025-05-14"
      // The header is only ever set to "agent". Otherwise it stays unset, and copilotFetch decides
      // from the body.
      if (await isAgentsOwn(input, sessionID, message)) headers["x-initiator"] = "agent"
    },
    "experimental.provider.small_model": ({ provider }, output) => {
      if (provider.id === id) output.model = UTILITY_MODELS.map((key) => published[key]).find(Boolean)
    },
  }
}
