// One streaming call of a language model for the session engine, from the finished request to a stream of events.

import { APICallError, JSONParseError } from "@ai-sdk/provider"
import * as Platform from "@zodezidez/core/effect/app-node-platform"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { errorMessage } from "@zodezidez/core/util/error-format"
import * as LLMClient from "@zodezidez/llm/route/client"
import type { LLMEvent } from "@zodezidez/llm/schema/events"
import type { ToolCallRepairFunction, ToolSet } from "ai"
import { Context, Effect, Layer, Stream } from "effect"
import * as Auth from "../auth/index.ts"
import * as Config from "../config/config.ts"
import * as EffectBridge from "../effect/bridge.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as Permission from "../permission/index.ts"
import * as Plugin from "../plugin/index.ts"
import { HeaderTimeoutError, ResponseStreamError } from "../provider/error.ts"
import * as Provider from "../provider/provider.ts"
import { telemetry } from "../provider/telemetry.ts"
import * as ProviderTransform from "../provider/transform.ts"
import { adapterState, toLLMEvents } from "./llm/ai-sdk.ts"
import type { StreamInput } from "./llm/input.ts"
import { BrokenAnswer, INVALID_TOOL, middleware } from "./llm/middleware.ts"
import * as LLMRequestPrep from "./llm/request.ts"
import { ToolRuns } from "./llm/tool-runs.ts"
import * as Workflow from "./llm/workflow.ts"

export { OUTPUT_TOKEN_MAX } from "../provider/transform.ts"
export type { StreamInput } from "./llm/input.ts"
export { hasToolCalls } from "./llm/request.ts"

export interface Interface {
  /**
   * Fails with whatever the call failed with. A tool starts once its call has been read and dealt with. Closing the
   * stream cancels the request and tells the tools that still run to stop.
   */
  readonly stream: (input: StreamInput) => Stream.Stream<LLMEvent, unknown>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/LLM") {}

const make = Effect.gen(function* () {
  const auth = yield* Auth.Service
  const config = yield* Config.Service
  const providers = yield* Provider.Service
  const permission = yield* Permission.Service
  const plugin = yield* Plugin.Service
  const flags = yield* RuntimeFlags.Service
  const llmClient = yield* LLMClient.Service

  const run = Effect.fn("LLM.run")(function* (input: StreamInput, abortSignal: AbortSignal) {
    const { agent, model, retries = 0, sessionID, small = false, toolChoice } = input
    const { providerID, id: modelID } = model
    const call = {
      providerID,
      modelID,
      "session.id": sessionID,
      small: String(small),
      agent: agent.name,
      mode: agent.mode,
    }
    yield* Effect.logInfo("stream", call)

    // A side task runs beside the turn, and must not take over its model.
    const chat = small ? undefined : sessionID
    const [sdk, language, provider, credential] = yield* Effect.all(
      [
        Effect.promise(loadSDK),
        providers.getLanguage(model, chat),
        providers.getProvider(providerID),
        auth.get(providerID),
      ],
      { concurrency: "unbounded" },
    )
    if (!provider) return yield* new Provider.ProviderModelNotFoundError({ providerID, modelID })
    const prepared = yield* LLMRequestPrep.prepare({ ...input, provider, auth: credential, plugin, flags })
    const { params, headers, messages, messageTransformOptions } = prepared
    if (Provider.isWorkflowModel(model)) {
      yield* Workflow.connect(language as Workflow.WorkflowModel, input, prepared, permission, abortSignal)
    }

    const { temperature, topP, topK, maxOutputTokens } = params

    const selected = (runtime: string, more?: object) =>
      Effect.logInfo("llm runtime selected", {
        "llm.runtime": runtime,
        "llm.provider": providerID,
        "llm.model": modelID,
        ...more,
      })
    if (flags.experimentalNativeLlm) {
      const LLMNativeRuntime = yield* Effect.promise(() => import("./llm/native-runtime.ts"))
      const native = yield* Effect.try({
        try: () =>
          LLMNativeRuntime.stream({
            ...{ model, provider, auth: credential, llmClient, messages, tools: prepared.tools, toolChoice, headers },
            ...{ temperature, topP, topK, maxOutputTokens, providerOptions: params.options, abort: abortSignal },
          }),
        catch: (error) => error,
      })
      if (native.type === "supported") return yield* Effect.as(selected("native"), native.stream)
      const { reason } = native
      yield* selected("ai-sdk", { "llm.native_unsupported_reason": reason })
      yield* Effect.logInfo("native runtime unavailable, using the SDK", { ...call, reason })
    } else yield* selected("ai-sdk")

    const { fork } = yield* EffectBridge.make()
    const runs = new ToolRuns()
    const tools = runs.wrap(prepared.tools)
    const { fullStream } = sdk.streamText({
      model: sdk.wrapLanguageModel({ model: language, middleware: middleware(model, messageTransformOptions) }),
      // The SDK checks each message of a prompt, which takes long in a long session. Those of a step it takes as they are.
      prompt: "",
      prepareStep: () => ({ messages }),
      tools,
      ...(toolChoice && { toolChoice }),
      ...(temperature !== undefined && { temperature }),
      ...(topP !== undefined && { topP }),
      ...(topK !== undefined && { topK }),
      ...(maxOutputTokens !== undefined && { maxOutputTokens }),
      providerOptions: ProviderTransform.providerOptions(model, params.options),
      headers,
      abortSignal,
      maxRetries: retries,
      // The adapter reads what Copilot bills from the raw chunks.
      includeRawChunks: providerID.includes("github-copilot"),
      experimental_repairToolCall: repairToolCall(tools),
      experimental_telemetry: yield* telemetry(yield* config.get(), { functionId: "session.llm", sessionID }),
      // Requests can hold many images.
      experimental_include: { requestBody: false },
      onError: ({ error }) => void fork(Effect.logError("stream error", { ...call, error: errorMessage(error) })),
    })
    const state = adapterState()
    return Stream.fromAsyncIterable(runs.read(fullStream), (error) => error).pipe(
      Stream.mapEffect((part) => toLLMEvents(state, part)),
      Stream.flattenIterable,
      Stream.mapError(ownFailure),
    )
  })

  return Service.of({
    stream: (input) =>
      Stream.unwrap(
        Effect.gen(function* () {
          const controller = yield* Effect.acquireRelease(
            Effect.sync(() => new AbortController()),
            (controller) => Effect.sync(() => controller.abort()),
          )
          return yield* run(input, controller.signal)
        }),
      ),
  })
})

/** The first model call loads the SDK, not the server's start. */
const loadSDK = () => {
  // The SDK would write its warnings to the console.
  globalThis.AI_SDK_LOG_WARNINGS = false
  return import("ai")
}

/** Models write the names of tools in capitals, or make up tools. */
const repairToolCall =
  (tools: ToolSet): ToolCallRepairFunction<ToolSet> =>
  async ({ toolCall, error }) => {
    const toolName = toolCall.toolName.toLowerCase()
    if (toolName !== toolCall.toolName && Object.hasOwn(tools, toolName)) return { ...toolCall, toolName }
    return {
      ...toolCall,
      toolName: INVALID_TOOL,
      input: JSON.stringify({ tool: toolCall.toolName, error: faultOf(error) }),
    }
  }

/** The SDK quotes the whole of an input that is no JSON, which may be a long file. */
const faultOf = ({ cause, message }: Error) =>
  JSONParseError.isInstance(cause) ? `The input is no JSON. ${errorMessage(cause.cause)}` : message

/** The SDK's packages put errors of their own, marked as final, around those that come with the answer's body. */
const ownFailure = (error: unknown): unknown => {
  if (error instanceof BrokenAnswer) return new BrokenAnswer(error.message, { cause: ownFailure(error.cause) })
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    if (cause instanceof ResponseStreamError || cause instanceof HeaderTimeoutError) return cause
    if (APICallError.isInstance(cause) && cause.responseBody) return cause
  }
  return error
}

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Auth.node, Config.node, Provider.node, Permission.node, Plugin.node, RuntimeFlags.node, Platform.llmClient],
})
