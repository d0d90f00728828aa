// A tool that the program runs itself, made from schemas or from a JSON Schema. It has no name of its own: its key in
// a set of tools names it.
import type { ToolContent } from "@zodezidez/schema/llm"
import { Effect, Schema } from "effect"
import type { ToolFailure } from "./schema/errors.ts"
import type { JsonSchema } from "./schema/ids.ts"
import { ToolDefinition } from "./schema/request.ts"
import { ToolOutput } from "./schema/tool-result.ts"

export { ToolFailure } from "./schema/errors.ts"

/**
 * `Input` is what `decode` gives, `Value` what `execute` returns and `Output` its encoded form.
 * Both converters below receive the encoded form.
 */
interface Behaviour<Input, Value, Output> {
  readonly description: string
  /**
   * Without it the tool can still be listed by `toDefinitions`, but a call to it ends in an error
   * result.
   */
  readonly execute?: (
    input: Input,
    context: { readonly id: string; readonly name: string },
  ) => Effect.Effect<Value, ToolFailure>
  /** What the model is shown; without it, a text as it is and anything else as JSON. */
  readonly toModelOutput?: (call: {
    readonly callID: string
    readonly parameters: Input
    readonly output: Output
  }) => ReadonlyArray<ToolContent> | undefined
  /**
   * Null or undefined from it counts as no answer, and the encoded output is used in its place.
   */
  readonly toStructuredOutput?: (output: Output) => unknown
}

interface SchemaForm<Input, Value, Output> extends Behaviour<Input, Value, Output> {
  readonly parameters: Schema.Codec<Input, unknown>
  readonly success: Schema.Codec<Value, Output>
}

interface JsonSchemaForm extends Behaviour<unknown, unknown, unknown> {
  readonly jsonSchema: JsonSchema
  readonly outputSchema?: JsonSchema | undefined
}

/**
 * The `any` defaults let tools with different inputs and outputs share one `Tools` record.
 */
export interface Tool<Input = any, Value = any, Output = any> extends SchemaForm<Input, Value, Output> {
  readonly inputSchema: JsonSchema
  readonly outputSchema: JsonSchema | undefined
  readonly decode: (input: unknown) => Effect.Effect<Input, Schema.SchemaError>
  readonly encode: (value: Value) => Effect.Effect<Output, Schema.SchemaError>
  readonly project: (parameters: Input, callID: string, output: Output) => ToolOutput
  /** A value that has the shape of a tool result is taken as one. */
  readonly legacyResult: boolean
}

export type Tools = Readonly<Record<string, Tool>>

/**
 * Definitions stand apart from the root that refers to them, so they must travel along under
 * `$defs`, or those references would lead nowhere.
 */
const toJsonSchema = (schema: Schema.Top): JsonSchema => {
  const { schema: root, definitions } = Schema.toJsonSchemaDocument(schema)
  return Object.keys(definitions).length > 0 ? { ...root, $defs: definitions } : root
}

export function make<Input, Value, Output>(form: SchemaForm<Input, Value, Output>): Tool<Input, Value, Output>
export function make(form: JsonSchemaForm): Tool<unknown, unknown, unknown>
/**
 * The presence of `jsonSchema` picks the form. Only a tool of that form with neither converter
 * gets `legacyResult`, since a converter must see the value even if it looks like a result.
 */
export function make(form: SchemaForm<unknown, unknown, unknown> | JsonSchemaForm): Tool {
  const raw = "jsonSchema" in form
  // A JSON Schema is only shown to the model, not enforced: `decode` and `encode` pass everything
  // through, so `execute` has to check its own input.
  const { parameters, success } = raw ? { parameters: Schema.Unknown, success: Schema.Unknown } : form
  const { toModelOutput, toStructuredOutput } = form
  return {
    ...form,
    parameters,
    success,
    inputSchema: raw ? form.jsonSchema : toJsonSchema(parameters),
    outputSchema: raw ? form.outputSchema : toJsonSchema(success),
    decode: raw ? Effect.succeed : Schema.decodeUnknownEffect(parameters),
    encode: raw ? Effect.succeed : Schema.encodeEffect(success),
    // Without converters, "done" gives the structured value "done" and one text part, while { n: 1
    // } gives itself and no content. An empty list from `toModelOutput` stands, because `??`
    // replaces only null and undefined.
    project: (parameters, callID, output) =>
      ToolOutput.make(
        toStructuredOutput?.(output) ?? output,
        toModelOutput?.({ callID, parameters, output }) ??
          (typeof output === "string" ? [{ type: "text", text: output }] : []),
      ),
    legacyResult: raw && !toModelOutput && !toStructuredOutput,
  }
}

/**
 * The key becomes the name that the model calls, and `dispatch` looks tools up by the same key, so
 * both need the same record.
 */
export const toDefinitions = (tools: Tools) =>
  Object.entries(tools).map(
    ([name, { description, inputSchema, outputSchema }]) =>
      new ToolDefinition({ name, description, inputSchema, outputSchema }),
  )
