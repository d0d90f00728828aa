// The library's front door: builds requests from loose input, sends them through the client, and gets a structured
// object out of a model.
import { Effect, Schema } from "effect"
import { generate } from "./route/client.ts"
import { InvalidProviderOutput, LLMError } from "./schema/errors.ts"
import type { JsonSchema } from "./schema/ids.ts"
import { Message, SystemPart } from "./schema/messages.ts"
import { GenerationOptions, HttpOptions } from "./schema/options.ts"
import { LLMRequest, ToolChoice, ToolDefinition } from "./schema/request.ts"
import type { LLMResponse } from "./schema/response.ts"
import * as Tool from "./tool.ts"

export { generate, stream } from "./route/client.ts"

/**
 * The fields listed here take looser forms than the request holds, and `request` converts them;
 * the rest keep the types of `LLMRequest`.
 */
export interface RequestInput extends Omit<LLMRequest, "system" | "messages" | "tools" | "toolChoice"> {
  readonly system?: Parameters<typeof SystemPart.content>[0]
  readonly messages?: ReadonlyArray<Parameters<typeof Message.make>[0]> | undefined
  /** One more user message, after `messages`. */
  readonly prompt?: Parameters<typeof Message.user>[0] | undefined
  readonly tools?: ReadonlyArray<ToolDefinition> | undefined
  readonly toolChoice?: Parameters<typeof ToolChoice.make>[0] | undefined
}

/**
 * An absent `prompt` adds no message, while an empty string still adds one, as the test is for
 * `undefined` alone.
 */
export const request = ({ system, messages = [], prompt, tools = [], toolChoice, ...rest }: RequestInput) =>
  new LLMRequest({
    ...rest,
    system: SystemPart.content(system),
    messages: [
      ...messages.map((message) => Message.make(message)),
      ...(prompt === undefined ? [] : [Message.user(prompt)]),
    ],
    tools: tools.map((tool) => ToolDefinition.make(tool)),
    toolChoice: toolChoice === undefined ? undefined : ToolChoice.make(toolChoice),
    generation: rest.generation && GenerationOptions.make(rest.generation),
    http: rest.http && HttpOptions.make(rest.http),
  })

export const requestInput = (request: LLMRequest): RequestInput => LLMRequest.input(request)

/**
 * A patched field replaces the old one whole: new `messages` drop the earlier ones, while a
 * `prompt` is added after those of the base. A key that is present but `undefined` replaces too,
 * so `messages: undefined` empties the list.
 */
export const updateRequest = (base: LLMRequest, patch: Partial<RequestInput>) =>
  request({ ...requestInput(base), ...patch })

export class GenerateObjectResponse<A> {
  readonly object: A
  readonly response: LLMResponse

  constructor(object: A, response: LLMResponse) {
    this.object = object
    this.response = response
  }

  get events() {
    return this.response.events
  }
  get usage() {
    return this.response.usage
  }
}

/**
 * The name ties three steps together: the tool's definition, the forced choice and the search for
 * the call in the answer.
 */
const FORCED_TOOL = "generate_object"

/**
 * The `never` fields let a caller give one of the two but not both.
 */
type Shape<A> =
  | { readonly schema: Schema.Codec<A, unknown>; readonly jsonSchema?: never }
  | { readonly jsonSchema: JsonSchema; readonly schema?: never }

const objectFailure = (message: string) => {
  const reason = new InvalidProviderOutput({ message: `generateObject: ${message}` })
  return new LLMError({ module: "LLM", method: "generateObject", reason })
}

/** Makes the model call one tool, whose input is the object: that works the same with every protocol. */
export const generateObject = Effect.fn("LLM.generateObject")(function* <A = unknown>(
  options: RequestInput & Shape<A>,
) {
  // Both schema fields are taken out here so that they don't travel on into the request.
  const { schema, jsonSchema = {}, ...input } = options
  const description = "Return the structured result by calling this tool."
  // The tool is not run here: just its definition and its `decode` are used, so the success type
  // doesn't matter.
  const tool: Tool.Tool = schema
    ? Tool.make({ description, parameters: schema, success: Schema.Unknown })
    : Tool.make({ description, jsonSchema })
  const tools = Tool.toDefinitions({ [FORCED_TOOL]: tool })
  // `tools` and `toolChoice` come after the spread and so replace the caller's own.
  const response = yield* generate(request({ ...input, tools, toolChoice: ToolChoice.named(FORCED_TOOL) }))

  // An answer without the call, such as plain text, ends as a failure; of several such calls the
  // first counts.
  const call = response.toolCalls.find(({ name }) => name === FORCED_TOOL)
  if (!call) return yield* objectFailure(`model did not call the forced \`${FORCED_TOOL}\` tool`)
  const object: A = yield* Effect.mapError(tool.decode(call.input), (error) =>
    objectFailure(`tool input failed schema decode: ${error.message}`),
  )
  return new GenerateObjectResponse(object, response)
})
