// How a tool is declared, and how one call of it becomes what the model is shown and what the session keeps.
import { ToolFailure } from "@zodezidez/llm/schema/errors"
import { ToolDefinition } from "@zodezidez/llm/schema/request"
import { ToolOutput } from "@zodezidez/llm/schema/tool-result"
import type { ToolContent } from "@zodezidez/schema/llm"
import type { SessionID } from "@zodezidez/schema/session-id"
import { Effect, Schema } from "effect"
import type { Reports } from "../snapshot/step-changes.ts"
import type { Turn } from "./file-turns.ts"

export { ToolFailure as Failure }

export class RegistrationError extends Schema.TaggedError<RegistrationError>()("Tool.RegistrationError", {
  name: Schema.String,
  message: Schema.String,
}) {}

export interface Context {
  readonly sessionID: SessionID
  readonly agent: string
  /** The message that holds the call. */
  readonly assistantMessageID: string
  readonly toolCallID: string
  /** Where the call tells what it changes; see `reportsWrites`. */
  readonly changes: Reports
  /** Its turn among the calls of the same answer. */
  readonly turn: Turn
}

/** As the model made it. */
export interface Call {
  readonly id: string
  readonly name: string
  readonly input: unknown
}

export type Part =
  | { readonly type: "text"; readonly text: string }
  /** `data` is in base64. */
  | { readonly type: "file"; readonly data: string; readonly mime: string; readonly name?: string | undefined }

type Codec = Schema.Codec<any, any>

interface Outcome<I extends Codec, O extends Codec> {
  readonly input: I["Type"]
  readonly output: O["Encoded"]
}

export interface Declaration<I extends Codec, O extends Codec, S extends Codec> {
  readonly description: string
  readonly input: I
  readonly output: O
  /** What the session keeps of a call, where that is not the whole output. */
  readonly structured?: S
  readonly toStructuredOutput?: (outcome: Outcome<I, O>) => S["Type"]
  /** Without parts, the model is shown the structured value. */
  readonly toModelOutput?: (outcome: Outcome<I, O>) => ReadonlyArray<Part>
  /** The tool changes no file without telling its context. Any other tool counts as if it might change every file. */
  readonly reportsWrites?: boolean
  readonly execute: (input: I["Type"], context: Context) => Effect.Effect<O["Type"], ToolFailure>
}

interface Runtime {
  readonly definition: (name: string) => ToolDefinition
  readonly settle: (call: Call, context: Context) => Effect.Effect<ToolOutput, ToolFailure>
  readonly reportsWrites: boolean
  readonly permission?: string
}

const runtime = Symbol("Tool")

/** Opaque: only this module looks inside. */
export interface Tool {
  readonly [runtime]: Runtime
}

const toJsonSchema = (codec: Codec) => {
  const { schema, definitions } = Schema.toJsonSchemaDocument(codec)
  return Object.keys(definitions).length === 0 ? schema : { ...schema, $defs: definitions }
}

const toContent = (part: Part): ToolContent => {
  if (part.type === "text") return { type: "text", text: part.text }
  const { data, mime, name } = part
  return { type: "file", uri: `data:${mime};base64,${data}`, mime, ...(name !== undefined && { name }) }
}

const failure = (what: string) =>
  Effect.mapError(({ message }: Schema.SchemaError) => new ToolFailure({ message: `${what}: ${message}` }))

const encode = (codec: Codec, value: unknown) =>
  Schema.encodeUnknownEffect(codec)(value).pipe(failure("Tool returned an invalid value for its output schema"))

export const make = <I extends Codec, O extends Codec, S extends Codec = O>(declared: Declaration<I, O, S>): Tool => {
  const { description, structured, toStructuredOutput, toModelOutput, reportsWrites = false } = declared
  const definitions = new Map<string, ToolDefinition>()

  const definition = (name: string) => {
    const known = definitions.get(name)
    if (known) return known
    const [inputSchema, outputSchema] = [toJsonSchema(declared.input), toJsonSchema(structured ?? declared.output)]
    const made = new ToolDefinition({ name, description, inputSchema, outputSchema })
    definitions.set(name, made)
    return made
  }

  const settle = Effect.fnUntraced(function* (call: Call, context: Context) {
    const input = yield* Schema.decodeUnknownEffect(declared.input)(call.input).pipe(failure("Invalid tool input"))
    const output = yield* encode(declared.output, yield* declared.execute(input, context))
    const kept =
      structured && toStructuredOutput ? yield* encode(structured, toStructuredOutput({ input, output })) : output
    const parts = toModelOutput?.({ input, output }) ?? (typeof output === "string" ? text(output) : [])
    return ToolOutput.make(kept, parts.map(toContent))
  })

  return Object.freeze({ [runtime]: { definition, settle, reportsWrites } })
}

/** The same tool, withheld under another action than its name. */
export const withPermission = (tool: Tool, permission: string): Tool =>
  Object.freeze({ [runtime]: { ...tool[runtime], permission } })

export const permission = (tool: Tool, name: string) => tool[runtime].permission ?? name
export const reportsWrites = (tool: Tool) => tool[runtime].reportsWrites
export const definition = (name: string, tool: Tool) => tool[runtime].definition(name)
export const settle = (tool: Tool, call: Call, context: Context) => tool[runtime].settle(call, context)

export const validateName = (name: string): Effect.Effect<void, RegistrationError> =>
  /^[A-Za-z][\w-]{0,63}$/.test(name)
    ? Effect.void
    : Effect.fail(new RegistrationError({ name, message: `Invalid tool name: ${name}` }))

/** Model output that is one text. */
export const text = (text: string): ReadonlyArray<Part> => [{ type: "text", text }]

export const fail = (message: string) => Effect.fail(new ToolFailure({ message }))

/** Tells the model this in place of any failure that has no words for it yet. */
export const orFail =
  (message: string) =>
  <A, E, R>(effect: Effect.Effect<A, E, R>) =>
    Effect.mapError(effect, (error) => (error instanceof ToolFailure ? error : new ToolFailure({ message, error })))
