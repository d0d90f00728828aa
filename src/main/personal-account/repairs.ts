// What one model server refuses in a chat request although others need it: the words of the refusal, and the request
// that avoids it.
import { sha256 } from "./account-store.ts"
import type { ChatRequest, Message } from "./chat-request.ts"

export interface Repair {
  /** What it changes. Of two repairs of one thing, the one asked for last counts. */
  readonly subject: string
  readonly refusal: RegExp
  readonly change: (request: ChatRequest) => ChatRequest
  /** Whether it is also tried, in its turn, when the server blames the chat in words that no repair knows. */
  readonly isLastResort?: true
  /** What a request that it helped teaches for later ones, if that isn't the same repair. */
  readonly learn?: (request: ChatRequest) => Repair | undefined
}

const UNSUPPORTED = "(?:unsupported|not (?:support|permitted|allowed)|extra_forbidden|unknown|unrecognized|unexpected)"

/** The field may come before or after the complaint, in one sentence or as the path of a validation error. */
const callsUnsupported = (field: string) => {
  const upTo = (length: number) => `(?:(?![.;] ).){0,${length}}`
  return new RegExp(`${UNSUPPORTED}${upTo(80)}\\b${field}\\b|\\b${field}\\b${upTo(40)}${UNSUPPORTED}`, "i")
}

const mapMessages = (request: ChatRequest, change: (message: Message) => Message): ChatRequest => ({
  ...request,
  messages: request.messages?.map(change),
})

const hasCalls = ({ tool_calls }: Message) => tool_calls?.length > 0

/** The last step that an agent may take ends with words that the model reads as its own. Some take none. */
const endingWithUser = (messages: ReadonlyArray<Message> = []) => {
  const last = messages.at(-1)
  return last?.role === "assistant" ? [...messages.slice(0, -1), { ...last, role: "user" }] : messages
}

/** What goes before a turn whose role is that of the turn before. */
const BETWEEN: Readonly<Record<string, Message>> = {
  user: { role: "assistant", content: "Done." },
  assistant: { role: "user", content: "Continue." },
}

/** Mistral's templates want the user's turns and plain answers in turn, and don't count calls and their results. */
const alternating = (messages: ReadonlyArray<Message> = []) => {
  let last = "assistant"
  return messages.flatMap((message) => {
    const between = hasCalls(message) ? undefined : BETWEEN[message.role]
    if (!between) return [message]
    const isRepeated = message.role === last
    last = message.role
    return isRepeated ? [between, message] : [message]
  })
}

/** The last of these means a list of parts, which some servers take from nobody, not even of texts. */
const ABOUT_PICTURES = /\bimages?\b|\bimage_url\b|multimodal|content\W+(?:value )?must be a string/i

const PICTURE_NOTE = "[A picture was here, but the model server did not accept it. Inform the user.]"

const pictureOf = ({ image_url }: Message): string | undefined => image_url?.url
const picturesOf = (messages: ReadonlyArray<Message> = []): ReadonlyArray<string> =>
  messages.flatMap(({ content }) => (Array.isArray(content) ? content.flatMap((part) => pictureOf(part) ?? []) : []))

const withoutPictures = (message: Message, isRefused: (picture: string) => boolean): Message => {
  if (!Array.isArray(message.content)) return message
  const content = message.content.map((part) => {
    const picture = pictureOf(part)
    return picture !== undefined && isRefused(picture) ? { type: "text", text: PICTURE_NOTE } : part
  })
  const isText = content.every(({ text }) => typeof text === "string")
  return { ...message, content: isText ? content.map(({ text }) => text).join("\n\n") : content }
}

/**
 * Remembered are the refused pictures and not the model, which may take others. The newest are shown all the same, as a
 * local server may have learnt to see: this costs one refusal for each new picture.
 */
const withoutRefused = (refused: ReadonlySet<string>): Repair => ({
  ...pictures,
  change: (request) => {
    const newest = request.messages?.at(-1)
    return mapMessages(request, (message) =>
      withoutPictures(message, (picture) => message !== newest && refused.has(sha256(picture))),
    )
  },
  learn: ({ messages }) => {
    const left = refused.difference(new Set(picturesOf(messages?.slice(-1)).map(sha256)))
    return left.size > 0 || refused.size === 0 ? withoutRefused(left) : undefined
  },
})

const pictures: Repair = {
  subject: "pictures",
  refusal: ABOUT_PICTURES,
  change: (request) => mapMessages(request, (message) => withoutPictures(message, () => true)),
  isLastResort: true,
  learn: ({ messages }) => withoutRefused(new Set(picturesOf(messages).map(sha256))),
}

const hasWords = ({ role, content, tool_calls }: Message) => role !== "assistant" || content || tool_calls?.length > 0

/** Answers that had nothing else go with them. */
const withoutThoughts = (request: ChatRequest): ChatRequest => ({
  ...request,
  messages: request.messages?.filter(hasWords).map(({ reasoning_content: _, ...message }) => message),
})

/** Some take no empty text for thoughts. */
const withThoughts = (message: Message): Message =>
  message.role === "assistant" ? { ...message, reasoning_content: message.reasoning_content || " " } : message

/** Google's own value for calls of another model, or whose signature is lost. */
const UNSIGNED = { google: { thought_signature: "skip_thought_signature_validator" } }

/** Of calls made at once Gemini signs only the first. */
const withSignature = (message: Message): Message =>
  hasCalls(message) && !message.tool_calls.some((call: Message) => call.extra_content?.google?.thought_signature)
    ? { ...message, tool_calls: message.tool_calls.map((call: Message) => ({ ...call, extra_content: UNSIGNED })) }
    : message

/** In the order in which they are tried and applied. */
export const repairs: ReadonlyArray<Repair> = [
  {
    subject: "max_tokens",
    refusal: /\buse\W+max_completion_tokens\b/i,
    change: ({ max_tokens, ...request }) =>
      max_tokens === undefined ? request : { ...request, max_completion_tokens: max_tokens },
  },
  {
    subject: "max_tokens",
    refusal:
      /max[_ ](?:completion_)?tokens\W+(?:is too large|must be less than or equal to|.{0,50}above maximum value)|range of max_tokens|maximum allowed number of output tokens/i,
    change: ({ max_tokens: _, max_completion_tokens: __, ...request }) => request,
  },
  {
    subject: "last turn",
    refusal: /expected last role user|assistant (?:response|message) prefill/i,
    change: (request) => ({ ...request, messages: endingWithUser(request.messages) }),
  },
  {
    subject: "turns",
    refusal: /roles must alternate|unexpected role 'user' after role 'tool'/i,
    change: (request) => ({ ...request, messages: alternating(request.messages) }),
  },
  {
    subject: "reasoning_effort",
    refusal: /tools with reasoning_effort\b|\breasoning_effort\W+(?:(?:set|to|must|should|be)\W+)*none\b/i,
    change: (request) => ({ ...request, reasoning_effort: "none" }),
  },
  {
    subject: "reasoning_effort",
    refusal: callsUnsupported("reasoning_effort"),
    change: ({ reasoning_effort: _, ...request }) => request,
  },
  {
    subject: "reasoning_content",
    refusal: /\breasoning_content\W.{0,40}\b(?:must be passed|missing|required)|missing\W+reasoning_content/i,
    change: (request) => mapMessages(request, withThoughts),
  },
  {
    subject: "reasoning_content",
    refusal: callsUnsupported("reasoning_content"),
    change: withoutThoughts,
    isLastResort: true,
  },
  {
    subject: "signatures",
    refusal: /thought_signature/i,
    change: (request) => mapMessages(request, withSignature),
  },
  pictures,
]
