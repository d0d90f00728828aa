// First-generation options are written in the words of a provider's SDK package. A lowerer turns them into the address,
// the headers and the body fields that the provider's API takes.
import { isPlainObject, own } from "../../util/merge.ts"

type Options = Readonly<Record<string, unknown>>

/**
 * Each part may be absent: the fallback lowerer fills only body, and the others leave out parts
 * that would be undefined.
 */
export interface Split {
  readonly url?: string | undefined
  readonly headers?: Record<string, string> | undefined
  readonly body?: Options | undefined
  /** What is left for the SDK package. */
  readonly settings?: Options | undefined
}

export interface Lowerer {
  readonly provider: (options: Options) => Split
  /** For the options of a model or a variant: the fields of the request's body. */
  readonly request: (options: Options) => Options
}

/**
 * Builds a new object from the entries that pass, so the caller's options are never changed. The
 * helpers below rest on it.
 */
const filter = (options: Options, keep: (key: string, value: unknown) => boolean) =>
  Object.fromEntries(Object.entries(options).filter(([key, value]) => keep(key, value)))
const omit = (options: Options, ...keys: ReadonlyArray<string>) => filter(options, (key) => !keys.includes(key))
/**
 * Drops undefined alone. Null, 0, false and empty text stay, since they can be meant as values.
 */
const compact = (options: Options) => filter(options, (_, value) => value !== undefined)
const isEmpty = (options: Options) => Object.keys(options).length === 0
/**
 * A shallow copy of a plain object, and undefined for anything else. Spreading undefined adds
 * nothing, so nest can merge the result without a check.
 */
const record = (value: unknown) => (isPlainObject(value) ? { ...value } : undefined)
/**
 * The filter is what makes the cast true: a header of 2 is dropped, not turned into text.
 */
const texts = (options: Options) => filter(options, (_, value) => typeof value === "string") as Record<string, string>
/**
 * Empty text counts as missing, so an apiKey or baseURL left blank yields neither a header nor an
 * address.
 */
const string = (value: unknown) => (typeof value === "string" && value ? value : undefined)
/**
 * Goes through string first, so a missing key gives undefined instead of the word Bearer with
 * nothing useful behind it.
 */
const bearer = (value: unknown) => string(value) && `Bearer ${value}`

/**
 * Calls snake for objects and itself for lists, so keys are rewritten at every depth while other
 * values pass through as they are.
 */
const snakeValue = (value: unknown): unknown =>
  Array.isArray(value) ? value.map(snakeValue) : isPlainObject(value) ? snake(value) : value

/**
 * Puts an underscore before each capital except a leading one: budgetTokens becomes budget_tokens.
 * Each capital counts alone, so baseURL would become base_u_r_l.
 */
const snake = (options: Options): Options =>
  Object.fromEntries(
    Object.entries(options).map(([key, value]) => [
      key.replace(/(?!^)[A-Z]/g, (capital) => `_${capital.toLowerCase()}`),
      snakeValue(value),
    ]),
  )

/**
 * The split that most lowerers start from. Options named in used are left out of settings because
 * the caller handles them. Headers and body may come back as undefined here, so callers pass the
 * result through compact.
 */
const direct = (options: Options, ...used: ReadonlyArray<string>): Split => ({
  headers: isPlainObject(options.headers) ? texts(options.headers) : undefined,
  body: record(options.body),
  settings: omit(options, "headers", "body", ...used),
})

/** For packages whose key travels in a header. `derived` names, for each such option, the header and its text. */
const withHeaders =
  (derived: Readonly<Record<string, readonly [header: string, text: typeof string]>>) =>
  (options: Options): Split => {
    // Options that become headers leave settings, so a key is handed on once: apiKey "k" ends up
    // as a header only.
    const split = direct(options, "baseURL", ...Object.keys(derived))
    const made = Object.entries(derived).map(([key, [header, text]]) => [header, text(options[key])])
    // Headers the user wrote are spread last and win over derived ones of the same name: with
    // apiKey "k" and an own Authorization of "own", the result is "own". The outer texts then
    // drops derived headers whose option was missing.
    const headers = texts({ ...Object.fromEntries(made), ...split.headers })
    return compact({ ...split, url: string(options.baseURL), headers: isEmpty(headers) ? undefined : headers })
  }

/** Puts the fields that have a value into the record under `key`, in place of their top-level forms. */
const nest = (body: Options, key: string, fields: Options, ...replaced: ReadonlyArray<string>) =>
  isEmpty(compact(fields)) ? body : { ...omit(body, ...replaced), [key]: { ...record(body[key]), ...compact(fields) } }

/**
 * Moves the flat options into the nested records. With reasoningEffort "high" and reasoning {
 * summary: "auto" }, snake first gives reasoning_effort beside reasoning, then nest removes the
 * flat field and yields reasoning { summary: "auto", effort: "high" }. Without a value nothing is
 * nested.
 */
const openaiRequest = (options: Options) => {
  const reasoning = { effort: options.reasoningEffort, summary: options.reasoningSummary }
  const body = nest(snake(options), "reasoning", reasoning, "reasoning_effort", "reasoning_summary")
  return nest(body, "text", { verbosity: options.textVerbosity }, "text_verbosity")
}

/**
 * The fallback for packages without an entry in lowerers: all provider options land in body, and
 * request options keep their spelling.
 */
const raw: Lowerer = { provider: (options) => ({ body: { ...options } }), request: (options) => ({ ...options }) }

const openai: Lowerer = {
  provider: withHeaders({
    apiKey: ["Authorization", bearer],
    organization: ["OpenAI-Organization", string],
    project: ["OpenAI-Project", string],
  }),
  request: openaiRequest,
}

/**
 * Differs from openai only in the headers: the key travels bare in api-key, without the Bearer
 * prefix.
 */
const azure: Lowerer = { provider: withHeaders({ apiKey: ["api-key", string] }), request: openaiRequest }

const anthropic: Lowerer = {
  provider: withHeaders({ apiKey: ["x-api-key", string], authToken: ["Authorization", bearer] }),
  request: (options) => {
    // Both fields belong under output_config. They are read by their camel-case names here, then
    // removed from the body by the snake-case names that snake has given them.
    const output = compact({ effort: options.effort, task_budget: options.taskBudget })
    const body = isEmpty(output)
      ? snake(options)
      : { ...omit(snake(options), "effort", "task_budget"), output_config: output }
    return nest(body, "metadata", { user_id: record(options.metadata)?.userId })
  },
}

/**
 * Options that move under generationConfig. The others, such as topK, stay at the top level, and
 * all keep their camel case.
 */
const generationKeys = ["thinkingConfig", "responseModalities", "mediaResolution", "imageConfig"]

const google: Lowerer = {
  provider: withHeaders({ apiKey: ["x-goog-api-key", string] }),
  request: (options) => {
    const generationConfig = filter(options, (key) => generationKeys.includes(key))
    // Spreading false adds nothing, so generationConfig appears only when one of its options was
    // given.
    return { ...omit(options, ...generationKeys), ...(!isEmpty(generationConfig) && { generationConfig }) }
  },
}

const bedrock: Lowerer = {
  // Names no further options to take out, so the key and baseURL stay in settings and no url is
  // set.
  provider: (options) => compact({ ...direct(options) }),
  request: (options) => ({ additionalModelRequestFields: { ...options } }),
}

const openaiCompatible: Lowerer = {
  // Only the address is taken out; apiKey stays in settings for the SDK package. An empty headers
  // object is kept, unlike in withHeaders.
  provider: (options) => compact({ ...direct(options, "baseURL"), url: string(options.baseURL) }),
  // Renames this one option and leaves other keys as written, so otherKey does not become
  // other_key.
  request: ({ reasoningEffort, ...rest }) => ({ ...rest, ...compact({ reasoning_effort: reasoningEffort }) }),
}

/**
 * Keyed by the exact package name. Several packages share one lowerer, so a change to
 * openaiCompatible reaches every package listed with it.
 */
const lowerers: Readonly<Record<string, Lowerer>> = {
  "@ai-sdk/openai": openai,
  "@ai-sdk/anthropic": anthropic,
  "@ai-sdk/google-vertex/anthropic": anthropic,
  "@ai-sdk/google": google,
  "@ai-sdk/google-vertex": google,
  "@ai-sdk/azure": azure,
  "@ai-sdk/amazon-bedrock": bedrock,
  "@ai-sdk/openai-compatible": openaiCompatible,
  "@ai-sdk/cerebras": openaiCompatible,
  "@ai-sdk/deepinfra": openaiCompatible,
  "@ai-sdk/groq": openaiCompatible,
  "@ai-sdk/mistral": openaiCompatible,
  "@ai-sdk/togetherai": openaiCompatible,
  "@ai-sdk/xai": openaiCompatible,
  "@openrouter/ai-sdk-provider": openaiCompatible,
  "ai-gateway-provider": openaiCompatible,
  "venice-ai-sdk-provider": openaiCompatible,
}

/**
 * The lookup goes through own so that a name such as toString, which every object inherits, gets
 * raw and not a function from the prototype.
 */
export const get = (packageName = ""): Lowerer => own(lowerers, packageName) ?? raw
