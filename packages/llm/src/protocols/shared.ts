// The rules that every protocol applies the same way. Lowering a request and reading a stream are plain functions that
// throw an `LLMError`; `attempt` is where that becomes the failure of an effect.
import { Effect, Predicate, Result, Schema } from "effect"
import { InvalidProviderOutput, InvalidRequest, LLMError } from "../schema/errors.ts"
import type { ContentPart, Message, TextPart, ToolResultPart } from "../schema/messages.ts"
import type { ToolChoice } from "../schema/request.ts"
import { toolResultText as valueText } from "../schema/tool-result.ts"
import { isRecord } from "../utils/record.ts"
import { readToolInput } from "../utils/tool-input.ts"

/**
 * Only builds the error. Plain lowering code throws it, while effectful code fails with it.
 */
export const invalidRequest = (message: string) =>
  new LLMError({ module: "ProviderShared", method: "request", reason: new InvalidRequest({ message }) })

/**
 * `raw` keeps the text that could not be read, so that it travels with the error.
 */
export const eventError = (route: string, message: string, raw?: string) =>
  new LLMError({
    module: "ProviderShared",
    method: "stream",
    reason: new InvalidProviderOutput({ route, message, raw }),
  })

/** Anything thrown that is no `LLMError` is a defect. */
export const failWith = (thrown: unknown) => (thrown instanceof LLMError ? Effect.fail(thrown) : Effect.die(thrown))

/**
 * The function runs when the effect does, and again on each run, not when the effect is built.
 */
export const attempt = <A>(run: () => A): Effect.Effect<A, LLMError> =>
  Effect.suspend(() => {
    try {
      return Effect.succeed(run())
    } catch (thrown) {
      return failWith(thrown)
    }
  })

/**
 * Objects that are no `Error` give a fixed text, since `String` would make "[object Object]" of a
 * plain one. Null and undefined are spelled out as words.
 */
export const errorText = (error: unknown): string => {
  if (error instanceof Error) return error.message
  const plain = error == null || ["string", "number", "boolean", "bigint"].includes(typeof error)
  return plain ? String(error) : "Unknown stream error"
}

/**
 * The decoder is built once per schema and reused for each value. A mismatch fails as an invalid
 * request with the schema's own message.
 */
export const validateWith = <A>(schema: Schema.Codec<A, unknown>) => {
  const decode = Schema.decodeUnknownResult(schema)
  return (value: unknown): Effect.Effect<A, LLMError> =>
    attempt(() => Result.getOrThrowWith(decode(value), (error) => invalidRequest(error.message)))
}

export const JsonObject = Schema.Record(Schema.String, Schema.Unknown)
export const optionalArray = <S extends Schema.Top>(schema: S) => Schema.optional(Schema.Array(schema))
export const optionalNull = <S extends Schema.Top>(schema: S) => Schema.optional(Schema.NullOr(schema))

/**
 * `JSON.stringify` returns undefined for undefined or a function, which becomes "null" here so
 * that the result is a string. A cycle or a bigint still throws a `TypeError`, which `attempt`
 * treats as a defect.
 */
export const encodeJson = (value: unknown): string => JSON.stringify(value) ?? "null"

/**
 * Whatever `read` throws is replaced by an error with the given message and the text itself.
 */
export const parseJson = (route: string, text: string, message: string, read = JSON.parse): unknown => {
  try {
    return read(text)
  } catch {
    throw eventError(route, message, text)
  }
}

/**
 * A tool called without arguments may send an empty string, which is read as an empty object.
 */
export const parseToolInput = (route: string, name: string, raw: string) =>
  parseJson(route, raw || "{}", `Invalid JSON input for ${route} tool call ${name}`, readToolInput)

/** Without the fields that have no value. */
export const defined = <T extends object>(fields: T): T =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as T

/** Nothing, when no field has a value. */
export const unlessEmpty = <T extends object>(fields: T): T | undefined =>
  Object.values(fields).some(Predicate.isNotUndefined) ? defined(fields) : undefined

/**
 * Lets a caller leave out a field, as `tools` is left out of a body, instead of sending an empty
 * list.
 */
export const nonEmpty = <A>(list: ReadonlyArray<A>) => (list.length > 0 ? list : undefined)

type Tokens = number | undefined

/**
 * Unknown counts are skipped, and only when all are unknown is the sum unknown too: undefined and
 * 3 give 3, while a lone 0 stays 0.
 */
export const sumTokens = (...values: ReadonlyArray<Tokens>): Tokens =>
  values.reduce((sum, value) => (value === undefined ? sum : (sum ?? 0) + value), undefined)

/**
 * A total that the provider reports wins over the sum, even when the two differ.
 */
export const totalTokens = (input: Tokens, output: Tokens, total?: Tokens) => total ?? sumTokens(input, output)

/**
 * An unknown subtrahend leaves the total as it is. The result never drops below zero: 5 less 8
 * gives 0.
 */
export const subtractTokens = (total: Tokens, subtrahend: Tokens): Tokens =>
  total === undefined || subtrahend === undefined ? total : Math.max(0, total - subtrahend)

export const joinText = (parts: ReadonlyArray<{ readonly text: string }>) => parts.map((part) => part.text).join("\n")

/**
 * Two types read "text and media"; three or more take commas, as in "a, b, and c".
 */
const listed = (types: ReadonlyArray<string>) =>
  types.length < 3 ? types.join(" and ") : `${types.slice(0, -1).join(", ")}, and ${types.at(-1)}`

type PartType = ContentPart["type"]
type PartOf<Type extends PartType> = Extract<ContentPart, { readonly type: Type }>

export const unsupportedContent = (label: string, role: string, types: ReadonlyArray<PartType>) =>
  invalidRequest(`${label} ${role} messages only support ${listed(types)} content for now`)

/** The parts of a message, which may only be of these types. */
export const supportedContent = <Type extends PartType>(
  label: string,
  { role, content }: Message,
  types: ReadonlyArray<Type>,
): ReadonlyArray<PartOf<Type>> => {
  // Accepts an empty message and returns the same array, not a copy. A single part of another type
  // refuses the whole message.
  if (content.every((part): part is PartOf<Type> => types.includes(part.type as Type))) return content
  throw unsupportedContent(label, role, types)
}

/** Some APIs refuse an answer that ends with its thoughts, as one does that was cut off or fell silent there. */
export const withoutLastThoughts = (content: ReadonlyArray<ContentPart>) =>
  content.slice(0, content.findLastIndex(({ type }) => type !== "reasoning") + 1)

/** Escaped, so that the text can't close its own envelope. */
export const wrapSystemUpdate = (parts: ReadonlyArray<{ readonly text: string }>) => {
  // The ampersand must go first. Were it last, the "&lt;" made from "<" would turn into
  // "&amp;lt;".
  const text = joinText(parts).replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;")
  return `<system-update>\n${text}\n</system-update>`
}

export const systemUpdateText = (label: string, message: Message) => supportedContent(label, message, ["text"])

/** A system message in the middle of the conversation, as a text for the user's side. */
export const wrappedSystemUpdate = (label: string, message: Message): TextPart => {
  // Only text is allowed in an update. The joined text takes the cache setting of the last part,
  // and none if there are no parts.
  const parts = systemUpdateText(label, message)
  return { type: "text", text: wrapSystemUpdate(parts), cache: parts.at(-1)?.cache }
}

/**
 * Tells arrays and plain objects from class instances such as an `Error`, which would lose its
 * message when written as JSON.
 */
const isPlain = (value: unknown) =>
  Array.isArray(value) || (isRecord(value) && [Object.prototype, null].includes(Object.getPrototypeOf(value)))

/**
 * JSON and content results are encoded whole. For the other kinds, a string is passed on without
 * quotes, and an `Error` reads as its name and message.
 */
export const toolResultText = ({ result }: ToolResultPart): string => {
  if (result.type === "json" || result.type === "content") return encodeJson(result.value)
  return isPlain(result.value) ? valueText(result.value) : String(result.value)
}

interface ToolChoiceCases<A> {
  readonly auto: A
  readonly none: A
  readonly required: A
  readonly tool: (name: string) => A
}

/**
 * Without a choice the result is undefined, and `defined` then drops the field from the body,
 * leaving the matter to the API's default.
 */
export const matchToolChoice = <A>(label: string, choice: ToolChoice | undefined, cases: ToolChoiceCases<A>) => {
  if (!choice) return undefined
  if (choice.type !== "tool") return cases[choice.type]
  // An empty name is refused here, before `cases.tool` could build a choice that names no tool.
  if (!choice.name) throw invalidRequest(`${label} tool choice requires a tool name`)
  return cases.tool(choice.name)
}
