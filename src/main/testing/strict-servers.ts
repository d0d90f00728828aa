// What model servers refuse in a chat request, each by a model that it serves, with the words and the status that the
// real one gives.
import type { Refusal } from "../../../packages/zodezidez/src/testing/model-server.ts"

/** Answers the refusal of a request's body, if the server has any. */
export type Rule = (body: any) => Refusal | undefined

/**
 * The usual error body, with the words under error.message. Rules whose server answers in another
 * shape build their body themselves.
 */
const error = (status: number, message: string) => ({ status, body: { error: { message } } })

/** llama.cpp adds the place in the template. */
const template = (complaint: string) =>
  error(
    500,
    `\n------------\nWhile executing CallExpression at line 85:\n${complaint}\nError: Jinja Exception: ${complaint}`,
  )

/**
 * Leaves out system messages, tool results and assistant steps that called tools. An empty list of
 * calls counts as none.
 */
const isPlain = ({ role, tool_calls }: any) => role === "user" || (role === "assistant" && !tool_calls?.length)
/**
 * The first message may be a system message; any later one counts. So system, user passes, while
 * user, system does not.
 */
const hasSystemBehind = ({ messages }: any) => messages.slice(1).some(({ role }: any) => role === "system")

/**
 * Among the plain turns, even places must be the user's and odd ones the assistant's. User,
 * assistant with calls, tool, assistant shrinks to user, assistant and passes. User, user breaks
 * at index 1, and a chat that begins with a plain assistant turn breaks at index 0.
 */
const alternates: Rule = (body) => {
  const turns = body.messages.filter(isPlain)
  const isBroken = turns.some(({ role }: any, index: number) => (role === "user") !== (index % 2 === 0))
  return hasSystemBehind(body) || isBroken
    ? template("After the optional system message, conversation roles must alternate user and assistant roles.")
    : undefined
}

/**
 * Searching the JSON finds a picture at any depth of a message. Text that merely quotes the word
 * does not match, because its quotation marks are escaped there.
 */
const hasPicture = ({ messages }: any) => JSON.stringify(messages).includes('"image_url"')
/**
 * The status is a parameter because servers differ: the same refusal comes as 500 from one model
 * below and as 400 from others, so a client cannot tell it by the status alone.
 */
const blind =
  (status: number, message: string): Rule =>
  (body) =>
    hasPicture(body) ? error(status, message) : undefined

/**
 * The index of the first message that carries the field, even an empty one, or -1. Callers compare
 * with 0, since index 0 is a real find that a truth test would miss.
 */
const thinker = ({ messages }: any) => messages.findIndex((message: any) => "reasoning_content" in message)

/** The thoughts of each step that called tools go back, whichever model took it. */
const wantsThoughts =
  (message: string): Rule =>
  ({ messages }) =>
    messages.some((message: any) => message.tool_calls && !("reasoning_content" in message))
      ? error(400, message)
      : undefined

/**
 * Shared by two models, one of which has a name that does not give its maker away, so a client has
 * to go by the words.
 */
const NO_THOUGHTS = "The `reasoning_content` in the thinking mode must be passed back to the API."

/**
 * Either value is accepted: a signature that a scripted reply gave, or the fixed word that stands
 * in when there is none.
 */
const SIGNATURES = ["signed-by-gemini", "skip_thought_signature_validator"]
/**
 * Looks at the first call of a step only, so parallel calls after it may go unsigned. The message
 * must have at least one call.
 */
const isSigned = ({ tool_calls: [first] }: any) => SIGNATURES.includes(first.extra_content?.google?.thought_signature)

/**
 * Refuses any limit other than zero, under either name. The numbers in the message are not
 * compared, so a limit of 16 is refused as well; the request passes once the limit is left out.
 */
const limit =
  (message: string): Rule =>
  (body) =>
    body.max_tokens || body.max_completion_tokens ? error(400, message) : undefined

/**
 * Keyed by the model name in the request. A rule sees one body and keeps no state, so a corrected
 * repeat is accepted at once. For gpt-5.4, tools without any effort are refused too, as a missing
 * value is not "none"; without tools, every effort passes.
 */
export const strictServers: Readonly<Record<string, Rule>> = {
  "qwen3.5": (body) => (hasSystemBehind(body) ? template("System message must be at the beginning.") : undefined),
  "ministral-3": alternates,
  "gpt-5.4": ({ tools, reasoning_effort: effort }) =>
    tools && effort !== "none"
      ? error(
          400,
          "Function tools with reasoning_effort are not supported for gpt-5.4 in /v1/chat/completions. To use function tools, use /v1/responses or set reasoning_effort to 'none'.",
        )
      : undefined,
  "gpt-5-search": ({ reasoning_effort }) =>
    reasoning_effort
      ? error(400, "Unsupported parameter: 'reasoning_effort' is not supported with this model.")
      : undefined,
  "gemini-3-pro": ({ messages }) =>
    messages.every((message: any) => !message.tool_calls || isSigned(message))
      ? undefined
      : {
          status: 400,
          body: [
            { error: { code: 400, message: "Function call is missing a thought_signature in functionCall parts." } },
          ],
        },
  "deepseek-v4": wantsThoughts(NO_THOUGHTS),
  "kimi-k2.5": wantsThoughts(
    "thinking is enabled but reasoning_content is missing in assistant tool call message at index 2",
  ),
  "renamed-thinker": wantsThoughts(NO_THOUGHTS),
  "groq/qwen3": (body) =>
    thinker(body) < 0
      ? undefined
      : error(
          400,
          `'messages.${thinker(body)}' : for 'role:assistant' the following must be satisfied[('messages.${thinker(body)}' : property 'reasoning_content' is unsupported)]`,
        ),
  "magistral-medium": (body) => {
    // Names only the first offending message. With system, user and a thinking assistant the index
    // is 2, and `loc` below points at that message's field.
    const index = thinker(body)
    if (index < 0) return undefined
    const input = body.messages[index].reasoning_content
    const loc = ["body", "messages", index, "assistant", "reasoning_content"]
    const detail = [{ type: "extra_forbidden", loc, msg: "Extra inputs are not permitted", input }]
    // The details lie under message.detail and there is no `error` object, so a client that reads
    // only error.message finds nothing here. The refused thoughts are repeated in `input`.
    return { status: 422, body: { object: "error", message: { detail }, type: "invalid_request_error" } }
  },
  // Nobody knows these words.
  thoughtless: (body) => (thinker(body) < 0 ? undefined : error(400, "Ashes must not be posted")),
  "gemma-3-text": blind(
    500,
    "image input is not supported - hint: if this is unexpected, you may need to provide the mmproj",
  ),
  "o3-mini": blind(400, "Invalid content type. image_url is only supported by certain models."),
  "vllm/qwen3": blind(400, "vllm/qwen3 is not a multimodal model"),
  "gpt-4o": limit("max_tokens is too large: 16384. This model supports at most 4096 completion tokens."),
  "deepseek-chat": limit("Invalid max_tokens value, the valid range of max_tokens is [1, 8192]"),
  "groq/llama": limit("`max_tokens` must be less than or equal to `8192`, the maximum value for `max_tokens`"),
}
