// Puts a model call together: its system prompt, its settings, the tools that the model may see and the headers by which
// the provider tells calls apart. Plugins have their say on each of them.
import { InstallationVersion } from "@zodezidez/core/installation/version"
import { mergeDeep } from "@zodezidez/core/util/merge"
import type { ModelMessage, ToolSet } from "ai"
import { Effect } from "effect"
import type * as Auth from "../../auth/index.ts"
import * as InstanceState from "../../effect/instance-state.ts"
import type * as RuntimeFlags from "../../effect/runtime-flags.ts"
import * as Permission from "../../permission/index.ts"
import type * as Plugin from "../../plugin/index.ts"
import * as Provider from "../../provider/provider.ts"
import * as ProviderTransform from "../../provider/transform.ts"
import { outputTokens } from "../overflow.ts"
import * as SystemPrompt from "../system-family.ts"
import type { StreamInput } from "./input.ts"

export interface Input extends StreamInput {
  readonly provider: Provider.Info
  readonly auth: Auth.Info | undefined
  readonly plugin: Plugin.Interface
  readonly flags: Pick<RuntimeFlags.Service["Service"], "outputTokenMax" | "client">
}

type Options = ProviderTransform.CallOptions

export interface Prepared {
  readonly system: ReadonlyArray<string>
  readonly messages: Array<ModelMessage>
  /** In the order of their names, so that the beginning of every prompt of a session stays the same. */
  readonly tools: ToolSet
  readonly params: {
    readonly temperature?: number | undefined
    readonly topP?: number | undefined
    readonly topK?: number | undefined
    readonly maxOutputTokens?: number | undefined
    readonly options: Options
  }
  /** The options by which the messages are shaped for the provider. */
  readonly messageTransformOptions: Options
  readonly headers: Record<string, string>
}

export const prepare = Effect.fn("LLMRequestPrep.prepare")(function* (input: Input) {
  const { agent, auth, flags, messages, model, plugin, provider, sessionID, user } = input
  const signedIn = provider.id === "openai" && auth?.type === "oauth"

  const system = yield* systemTexts(input)
  const options = callOptions(input)
  // With a sign-in the prompt has a place of its own in the request.
  if (signedIn) options.instructions = system.join("\n")

  const call = { sessionID, agent: agent.name, model, provider, message: user }
  const params = yield* plugin.trigger("chat.params", call, {
    temperature: model.capabilities.temperature
      ? (agent.temperature ?? ProviderTransform.temperature(model))
      : undefined,
    topP: agent.topP ?? ProviderTransform.topP(model),
    topK: ProviderTransform.topK(model),
    maxOutputTokens: outputTokens(model, flags.outputTokenMax),
    options,
  })
  const { headers } = yield* plugin.trigger("chat.headers", call, { headers: {} })

  const systemMessages =
    signedIn || Provider.isWorkflowModel(model) ? [] : system.map((content) => ({ role: "system" as const, content }))
  return {
    system,
    messages: [...systemMessages, ...messages],
    tools: yield* Effect.promise(() => modelTools(input)),
    params,
    messageTransformOptions: options,
    headers: { ...(yield* identity(input)), ...model.headers, ...headers },
  } satisfies Prepared
})

const systemTexts = Effect.fnUntraced(function* ({ agent, model, plugin, sessionID, system, user }: Input) {
  const own = agent.prompt ? [agent.prompt] : SystemPrompt.provider(model)
  const text = [...own, ...system, user.system].filter(Boolean).join("\n")
  const given = { system: [text] }
  const { system: texts } = yield* plugin.trigger("experimental.chat.system.transform", { sessionID, model }, given)
  const [first, ...others] = texts
  // Providers cache the beginning of a prompt by its messages, and allow few marks for that.
  return others.length > 1 && first === text ? [text, others.join("\n")] : texts
})

/** A copy: plugins change it, and the records that it comes from serve every call. */
const callOptions = ({ agent, model, provider, sessionID, small, user }: Input): Options => {
  const variants = model.variants ?? {}
  const { variant } = user.model
  const chosen = !small && variant && Object.hasOwn(variants, variant) ? variants[variant] : {}
  const base = small
    ? ProviderTransform.smallOptions(model)
    : ProviderTransform.options({ model, sessionID, providerOptions: provider.options })
  const merged: Options = structuredClone(
    [model.options, agent.options, chosen].reduce<Options>((options, over) => mergeDeep(options, over ?? {}), base),
  )
  const completions = [provider.options, model.options, merged].some((options) => options.useCompletionUrls)
  if (model.api.npm === "@ai-sdk/azure" && completions) {
    delete merged.reasoningSummary
    delete merged.include
  }
  return merged
}

/** Without the tools that the user has switched off and those that could only ever be denied. */
export const resolveTools = ({
  agent,
  permission = [],
  tools,
  user,
}: Pick<StreamInput, "agent" | "permission" | "tools" | "user">): ToolSet => {
  const disabled = Permission.disabled(Object.keys(tools), Permission.merge(agent.permission, permission))
  return Object.fromEntries(
    Object.entries(tools).filter(([name]) => !disabled.has(name) && user.tools?.[name] !== false),
  )
}

export const hasToolCalls = (messages: ReadonlyArray<ModelMessage>): boolean =>
  messages.some(
    ({ content }) =>
      Array.isArray(content) && content.some(({ type }) => type === "tool-call" || type === "tool-result"),
  )

const LOOSE_SCHEMAS = ["@ai-sdk/openai", "@ai-sdk/azure", "@ai-sdk/amazon-bedrock/mantle"]

const modelTools = async (input: Input): Promise<ToolSet> => {
  const { messages, model, provider } = input
  const tools = Object.entries(resolveTools(input))
  if (tools.length === 0 && provider.id.includes("github-copilot") && hasToolCalls(messages)) {
    return { _noop: await noop() }
  }
  const sorted = tools.sort(([a], [b]) => a.localeCompare(b))
  if (!LOOSE_SCHEMAS.includes(model.api.npm)) return Object.fromEntries(sorted)
  return Object.fromEntries(sorted.map(([name, tool]) => [name, { ...tool, strict: false }]))
}

/** Copilot refuses a history with tool calls when there are no tools. */
const noop = async () => {
  const { jsonSchema, tool } = await import("ai")
  return tool({
    description: "Do not call this tool. It exists only for API compatibility and must never be invoked.",
    inputSchema: jsonSchema({ type: "object", properties: { reason: { type: "string", description: "Unused" } } }),
    execute: async () => ({ output: "", title: "", metadata: {} }),
  })
}

const identity = Effect.fnUntraced(function* ({ flags, parentSessionID, provider, sessionID, user }: Input) {
  const agent = { "User-Agent": `zodezidez/${InstallationVersion}` }
  if (provider.id.startsWith("zodezidez")) {
    const { project } = yield* InstanceState.context
    return {
      ...(project.id && { "x-zodezidez-project": project.id }),
      "x-zodezidez-session": sessionID,
      "x-zodezidez-request": user.id,
      "x-zodezidez-client": flags.client,
      ...agent,
    }
  }
  return {
    "x-session-affinity": sessionID,
    "X-Session-Id": sessionID,
    ...(parentSessionID && { "x-parent-session-id": parentSessionID }),
    ...agent,
  }
})
