// Turns a prompt into chat messages. The Copilot options of a message or a part are copied onto the object that it
// becomes, over that object's own fields: this is how cache marks reach the API.
import type { LanguageModelV3Message, LanguageModelV3Prompt } from "@ai-sdk/provider"
import { dataUrl, getOpenAIMetadata, outputText, unsupportedFile } from "../prompt.ts"

type Message<Role> = Extract<LanguageModelV3Message, { role: Role }>
type Wire = Record<string, unknown>

/**
 * A tool message becomes one chat message for each of its results, hence `flatMap`; the other
 * roles give exactly one.
 */
export const convertToOpenAICompatibleChatMessages = (prompt: LanguageModelV3Prompt): Array<Wire> =>
  prompt.flatMap<Wire>((message) => {
    const { role } = message
    switch (role) {
      case "system":
        return { role, content: message.content, ...getOpenAIMetadata(message) }
      case "user":
        return user(message)
      case "assistant":
        return assistant(message)
      case "tool":
        return toolResults(message)
      default:
        // The types leave no other role, so this is for prompts that don't keep to them.
        throw new Error(`Unsupported role: ${role}`)
    }
  })

const user = (message: Message<"user">) => {
  const { role, content } = message
  const [first] = content
  // A single text goes as a plain string instead of a list, and the options of that part go onto
  // the message.
  if (content.length === 1 && first?.type === "text") return { role, content: first.text, ...getOpenAIMetadata(first) }
  const parts = content.map((part) => ({ ...userPart(part), ...getOpenAIMetadata(part) }))
  return { role, content: parts, ...getOpenAIMetadata(message) }
}

const userPart = (part: Message<"user">["content"][number]) => {
  if (part.type === "text") return { type: "text", text: part.text }
  const { mediaType, data } = part
  // Images are the only files that can be sent; anything else fails the whole prompt.
  if (!mediaType.startsWith("image/")) throw unsupportedFile(mediaType)
  // A URL is passed on as it is, while data is put into a URL of its own.
  return { type: "image_url", image_url: { url: data instanceof URL ? data.href : dataUrl(mediaType, data) } }
}

/**
 * Gathers all parts into one message: texts are joined without a separator, calls keep their
 * order, and of several reasonings the last one with text counts.
 */
const assistant = (message: Message<"assistant">) => {
  let text = ""
  let reasoning: string | undefined
  let opaque: unknown
  const calls: Array<Wire> = []
  for (const part of message.content) {
    const options = getOpenAIMetadata(part)
    // The first opaque value found on any part wins. `readAnswer` puts the same one on every part,
    // so it survives if some parts are dropped.
    opaque ||= options.reasoningOpaque
    if (part.type === "text") text += part.text
    if (part.type === "reasoning" && part.text) reasoning = part.text
    if (part.type === "tool-call") {
      const called = { name: part.toolName, arguments: JSON.stringify(part.input) }
      calls.push({ id: part.toolCallId, type: "function", function: called, ...options })
    }
  }
  // A message of calls alone has null as its content. The message's own options come last and win
  // over all fields before them.
  return {
    role: message.role,
    content: text || null,
    ...(calls.length > 0 && { tool_calls: calls }),
    // The text of a reasoning goes back only with the opaque value that vouches for it.
    ...(Boolean(opaque) && { reasoning_text: reasoning, reasoning_opaque: opaque }),
    ...getOpenAIMetadata(message),
  }
}

/**
 * Approvals carry no output, so they are left out. Each result names the call it answers.
 */
const toolResults = ({ role, content }: Message<"tool">) =>
  content
    .filter((part) => part.type !== "tool-approval-response")
    .map((part) => ({
      role,
      tool_call_id: part.toolCallId,
      content: outputText(part.output),
      ...getOpenAIMetadata(part),
    }))
