// Runs one tool call against a set of tools. A bad call is no failure: it becomes an error result for the model to read.
import { Effect } from "effect"
import { ToolFailure } from "./schema/errors.ts"
import { LLMEvent } from "./schema/events.ts"
import { ToolOutput, ToolResultValue, toolResultText } from "./schema/tool-result.ts"
import type { Tools } from "./tool.ts"

interface Call {
  readonly id: string
  readonly name: string
  readonly input: unknown
}

interface Settled {
  readonly result: ToolResultValue
  /** None for an error result. */
  readonly output?: ToolOutput | undefined
}

export interface DispatchResult extends Settled {
  /** To follow the call's own event. */
  readonly events: ReadonlyArray<LLMEvent>
}

/**
 * Curried so that `Effect.mapError` can take it: the prefix tells the model which step refused, as
 * in "Invalid tool input: " before the schema's own message.
 */
const refused = (prefix: string) => (error: Error) => new ToolFailure({ message: `${prefix}: ${error.message}` })

/**
 * Each step needs the one before: find the tool, decode, execute, encode, shape the result. The
 * first failure skips the rest, so `execute` never sees input that `decode` refused.
 */
const run = Effect.fnUntraced(function* (
  tools: Tools,
  { id, name, input }: Call,
): Effect.fn.Return<Settled, ToolFailure> {
  // The name comes with the call. Without the own-key check, "toString" would find a method
  // inherited from `Object.prototype` and pass for a tool.
  const tool = Object.hasOwn(tools, name) ? tools[name] : undefined
  if (!tool) return yield* new ToolFailure({ message: `Unknown tool: ${name}` })
  if (!tool.execute) return yield* new ToolFailure({ message: `Tool has no execute handler: ${name}` })

  const parameters = yield* Effect.mapError(tool.decode(input), refused("Invalid tool input"))
  const value = yield* tool.execute(parameters, { id, name })
  const encoded = yield* Effect.mapError(
    tool.encode(value),
    refused("Tool returned an invalid value for its success schema"),
  )
  // The value becomes the result as it stands, so one of type "error" is reported by `withEvents`
  // as an error, though the tool itself succeeded.
  if (tool.legacyResult && ToolResultValue.is(encoded)) {
    return { result: encoded, output: ToolOutput.fromResultValue(encoded) }
  }
  const output = tool.project(parameters, id, encoded)
  return { result: ToolOutput.toResultValue(output), output }
})

/**
 * An error gives two events, the error before the result, and loses its output; any other result
 * gives one.
 */
const withEvents = ({ id, name }: Call, { result, output }: Settled, error?: unknown): DispatchResult => {
  if (result.type !== "error") return { result, output, events: [LLMEvent.toolResult({ id, name, result, output })] }
  const message = toolResultText(result.value)
  return {
    result,
    events: [LLMEvent.toolError({ id, name, message, error }), LLMEvent.toolResult({ id, name, result })],
  }
}

/**
 * Only a `ToolFailure` becomes a result. A defect, such as an exception thrown inside `execute`,
 * still passes through to the caller.
 */
export const dispatch = (tools: Tools, call: Call): Effect.Effect<DispatchResult> =>
  run(tools, call).pipe(
    Effect.map((settled) => withEvents(call, settled)),
    Effect.catchTag("LLM.ToolFailure", ({ message, error }) =>
      Effect.succeed(withEvents(call, { result: { type: "error", value: message } }, error)),
    ),
  )
