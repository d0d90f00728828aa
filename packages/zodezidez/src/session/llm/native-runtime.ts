// Runs a model call on the model client library in place of a provider's SDK package, where that is possible, and the
// tools that the model calls with it.
import { errorMessage } from "@zodezidez/core/util/error-format"
import { type LLMClient, type LLMError, type LLMEvent, LLMRequest, Tool, ToolRuntime } from "@zodezidez/llm"
import { unfinished } from "@zodezidez/llm/route/call"
import { isRecord } from "@zodezidez/llm/utils/record"
import { asSchema, type ModelMessage, type ToolSet } from "ai"
import { type Cause, Effect, Fiber, Predicate, Record, Stream } from "effect"
import { FetchHttpClient } from "effect/http"
import type * as Auth from "../../auth/index.ts"
import type * as Provider from "../../provider/provider.ts"
import * as ProviderTransform from "../../provider/transform.ts"
import * as LLMNative from "./native-request.ts"

export interface Input
  extends Pick<
    LLMNative.Input,
    "model" | "toolChoice" | "temperature" | "topP" | "topK" | "maxOutputTokens" | "headers"
  > {
  readonly provider: Pick<Provider.Info, "id" | "key" | "options">
  readonly auth?: Pick<Auth.Info, "type"> | undefined
  readonly llmClient: Pick<LLMClient.Interface, "stream">
  readonly messages: Array<ModelMessage>
  readonly tools: ToolSet
  readonly providerOptions?: ProviderTransform.CallOptions | undefined
  readonly abort: AbortSignal
}

type StatusInput = Pick<Input, "model" | "provider" | "auth">
type Unsupported = { readonly type: "unsupported"; readonly reason: string }
type Supported = { readonly type: "supported"; readonly apiKey: string; readonly baseURL: string | undefined }
type Events = Stream.Stream<LLMEvent, LLMError>

const PACKAGES = ["@ai-sdk/openai", "@ai-sdk/openai-compatible", "@ai-sdk/anthropic"]

/** The sign-in plugin's own way to send, which puts the account's token on each request. */
const providerFetch = ({ provider, auth }: StatusInput): typeof fetch | undefined => {
  const send: unknown = provider.options.fetch
  // Both status and stream ask this function, so the check and the actual call agree on whether
  // there is such a function. A fetch option without an OpenAI OAuth sign-in is ignored.
  return provider.id === "openai" && auth?.type === "oauth" && Predicate.isFunction(send)
    ? (send as typeof fetch)
    : undefined
}

/**
 * Looks at the configuration alone and sends nothing. The first condition that fails gives the
 * reason. Support here doesn't promise a request: stream can still throw when a message has no
 * form.
 */
export const status = (input: StatusInput): Supported | Unsupported => {
  const { model, provider, auth } = input
  const unsupported = (reason: string): Unsupported => ({ type: "unsupported", reason })
  const id: string = model.providerID
  // The prefix admits ids such as zodezidez-go as well.
  if (id !== "openai" && id !== "anthropic" && !id.startsWith("zodezidez")) {
    return unsupported("provider is not openai, zodezidez, or anthropic")
  }
  if (!PACKAGES.includes(model.api.npm))
    return unsupported("provider package is not OpenAI, OpenAI-compatible, or Anthropic")
  if (auth?.type === "oauth" && !providerFetch(input))
    return unsupported("OAuth auth requires a provider fetch override")
  // The key among the options goes before the stored one. A value that isn't a string is passed
  // over: with apiKey 1 and no stored key there is none left, and the call is refused.
  const apiKey = [provider.options.apiKey, provider.key].find(Predicate.isString)
  if (!apiKey) return unsupported("API key is not configured")
  const { baseURL } = provider.options
  return { type: "supported", apiKey, baseURL: typeof baseURL === "string" ? baseURL : undefined }
}

/**
 * A wrapper whose schema is already a plain record is unwrapped directly; asSchema converts the
 * other kinds that the SDK accepts.
 */
const jsonSchemaOf = (schema: ToolSet[string]["inputSchema"]) => {
  if (!Predicate.isObjectKeyword(schema)) return LLMNative.NO_PARAMETERS
  return "jsonSchema" in schema && isRecord(schema.jsonSchema) ? schema.jsonSchema : asSchema(schema).jsonSchema
}

export const nativeTools = (tools: ToolSet, { messages, abort }: Pick<Input, "messages" | "abort">): Tool.Tools =>
  Record.map(tools, ({ description = "", inputSchema, execute }, name) =>
    Tool.make({
      description,
      jsonSchema: jsonSchemaOf(inputSchema),
      execute: (input, { id }) =>
        Effect.tryPromise({
          // A missing handler and a tool's own error both reject this promise, and so end as a
          // ToolFailure that the model can be told about.
          try: async () => {
            if (!execute) throw new Error(`Tool has no execute handler: ${name}`)
            // A call without an id gets the tool's name in its place. The abort signal is the one
            // of the whole call.
            return execute(input, { toolCallId: id || name, messages, abortSignal: abort })
          },
          catch: (error) => new Tool.ToolFailure({ message: errorMessage(error), error }),
        }),
    }),
  )

const endsCall = ({ type }: LLMEvent) => type === "step-finish" || type === "finish" || type === "provider-error"

/**
 * A tool starts once the reader has dealt with its call. However the answer ends, the results of the tools come first:
 * at the step's finish the reader records which files changed, and there or at a failure it may stop reading.
 */
const withToolRuns = (answer: Events, tools: Tool.Tools, request: LLMRequest): Events =>
  Effect.map(Effect.scope, (scope) => {
    // These lists are made anew each time the stream is run, so two runs share nothing.
    const running: Array<Fiber.Fiber<unknown>> = []
    const results: Array<LLMEvent> = []
    const ending: Array<LLMEvent> = []
    let failure: Cause.Cause<LLMError> | undefined

    const start = Effect.fnUntraced(function* (call: Extract<LLMEvent, { readonly type: "tool-call" }>) {
      // Each tool adds its events when it is done, so results holds them in the order of
      // completion, not of the calls.
      const run = Effect.map(ToolRuntime.dispatch(tools, call), ({ events }) => results.push(...events))
      // The fibers belong to the stream's scope: when the reader stops early and the scope closes,
      // tools that still run are interrupted.
      running.push(yield* Effect.forkIn(run, scope, { startImmediately: true }))
    })

    const pass = (event: LLMEvent): Events => {
      // Endings are held back, not dropped; settle sends them after the results.
      if (endsCall(event)) {
        ending.push(event)
        return Stream.empty
      }
      if (event.type !== "tool-call" || event.providerExecuted) return Stream.succeed(event)
      // The second part is not pulled until the reader comes back for more, which is what delays
      // the tool until its call has been dealt with. It emits nothing itself.
      return Stream.concat(Stream.succeed(event), Stream.fromEffectDrain(start(event)))
    }

    // Runs when the answer is over. Waiting with awaitAll doesn't fail when a tool's fiber did, so
    // finished results still get out. The verdict comes last and fails the stream: first for a
    // fiber that broke, then for the failure kept from the answer, then for an answer without any
    // ending.
    const settle = Effect.gen(function* () {
      yield* Fiber.awaitAll(running)
      const verdict = Effect.gen(function* () {
        yield* Fiber.joinAll(running)
        if (failure) return yield* Effect.failCause(failure)
        // Without this the message would stay unfinished, and the loop would ask again without end.
        if (ending.length === 0) return yield* unfinished(request)
      })
      return Stream.concat(Stream.fromArray([...results, ...ending]), Stream.fromEffectDrain(verdict))
    })

    // The order matters. The failure is caught before pass is applied and becomes a normal end, so
    // that settle still follows and the results of tools already started aren't lost. The provider
    // error itself is let through before the cut.
    return answer.pipe(
      Stream.takeUntil((event) => event.type === "provider-error"),
      Stream.catchCause((cause) => {
        failure = cause
        return Stream.empty
      }),
      Stream.flatMap(pass),
      Stream.concat(Stream.unwrap(settle)),
    )
  }).pipe(Stream.unwrap)

/** Throws when the call has no form in the library. */
export const stream = (input: Input): Unsupported | (Supported & { readonly stream: Events }) => {
  const current = status(input)
  if (current.type === "unsupported") return current

  // The SDK's tools and the options are taken out of settings, because both are added below in the
  // form that the library takes.
  const { model, provider, tools: given, providerOptions: options = {}, ...settings } = input
  const tools = nativeTools(given, input)
  const { headers } = provider.options
  // Headers from the configuration are kept where they are strings, and those of this call replace
  // them.
  const base = LLMNative.request({
    ...settings,
    model,
    apiKey: current.apiKey,
    baseURL: current.baseURL,
    messages: ProviderTransform.message(input.messages, model, options),
    providerOptions: ProviderTransform.providerOptions(model, options),
    headers: { ...Record.filter(isRecord(headers) ? headers : {}, Predicate.isString), ...input.headers },
  })
  // The request declares the same tools that withToolRuns runs, so a name the model was offered
  // has its handler there.
  const request = LLMRequest.update(base, { tools: Tool.toDefinitions(tools) })

  const send = providerFetch(input)
  const plain = input.llmClient.stream(request)
  // The function is provided for this stream alone; other calls through the same client keep their
  // own.
  const answer = send ? Stream.provideService(plain, FetchHttpClient.Fetch, send) : plain
  return {
    ...current,
    stream: withToolRuns(answer, tools, request),
  }
}
