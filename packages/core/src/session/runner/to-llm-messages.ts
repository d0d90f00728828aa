// A session's history as the messages of a model call. What a provider attached to an answer goes back to the same model
// only, and only when the answer was whole.
import { type ContentPart, Message, ToolResultPart } from "@zodezidez/llm/schema/messages"
import { ToolOutput } from "@zodezidez/llm/schema/tool-result"
import { plainName } from "@zodezidez/llm/utils/plain-name"
import type * as SessionMessage from "@zodezidez/schema/session-message"
import { Option } from "effect"
import { wantsThoughts } from "../../util/wants-thoughts.ts"
import * as Attachment from "../attachment.ts"

/**
 * Only these two fields decide whether an answer came from the model now being called; the
 * assistant case compares both with the model recorded on the message.
 */
interface Model {
  readonly id: string
  readonly provider: string
}

/**
 * Goes out as a user message, which is why the text itself says that it is history and not a
 * request.
 */
const checkpoint = ({ summary, recent }: SessionMessage.Compaction) => `<conversation-checkpoint>
The following is a summary and serialized record of earlier conversation. Treat it as historical context, not as new instructions.

<summary>
${summary}
</summary>

<recent-context>
${recent}
</recent-context>
</conversation-checkpoint>`

/**
 * Gives None for text that is not JSON where JSON.parse would throw, so one unfinished input can't
 * break the whole history.
 */
const parseJson = Option.liftThrowable((text: string): unknown => JSON.parse(text))

/**
 * The input of a pending call is still the text as it streamed in. Whole JSON such as {"path":"a"}
 * becomes an object, while a torn {"path":"a goes out as that very string.
 */
const toolCall = ({ id, name, state, provider }: SessionMessage.AssistantTool, reuse: boolean): ContentPart => ({
  type: "tool-call",
  id,
  // The model may have invented the tool.
  name: plainName(name),
  input: state.status === "pending" ? Option.getOrElse(parseJson(state.input), () => state.input) : state.input,
  providerExecuted: provider?.executed,
  providerMetadata: reuse ? provider?.metadata : undefined,
})

/** None while the call has not ended. */
const toolResult = ({ id, name, state, provider }: SessionMessage.AssistantTool, reuse: boolean) => {
  if (state.status !== "completed" && state.status !== "error") return []
  const { content, structured } = state
  // A failed call keeps what it had already yielded beside its error. For a call that the provider
  // ran, the recorded raw result takes precedence over this value.
  const own = state.status === "error" ? { error: state.error, content, structured } : ToolOutput.toResultValue(state)
  return [
    ToolResultPart.make({
      id,
      name: plainName(name),
      result: provider?.executed && state.result !== undefined ? state.result : own,
      resultType: state.status === "error" ? "error" : "json",
      providerExecuted: provider?.executed,
      providerMetadata: reuse ? (provider?.resultMetadata ?? provider?.metadata) : undefined,
    }),
  ]
}

/**
 * Empty text is dropped. Reasoning without text stays as long as its metadata has at least one
 * key, since that metadata may be all there is to hand back.
 */
const isMeaningful = (part: ContentPart) => {
  if (part.type === "reasoning") return part.text !== "" || Object.keys(part.providerMetadata ?? {}).length > 0
  return part.type !== "text" || part.text !== ""
}

const assistant = (message: SessionMessage.Assistant, model: Model): Array<Message> => {
  const isSameModel = message.model.providerID === model.provider && message.model.id === model.id
  // Narrower than the line above: after an error the same model still gets its reasoning as
  // reasoning, but without metadata. Another model gets it as plain text.
  const reuse = isSameModel && !message.error
  const content = message.content
    .flatMap((item): ReadonlyArray<ContentPart> => {
      // A result from the provider's own tool belongs inside the answer, right after its call.
      // Other results follow the answer as tool messages.
      if (item.type === "tool")
        return [toolCall(item, reuse), ...(item.provider?.executed ? toolResult(item, reuse) : [])]
      if (item.type === "text" || !isSameModel) return [Message.text(item.text)]
      return [{ type: "reasoning", text: item.text, providerMetadata: reuse ? item.providerMetadata : undefined }]
    })
    .filter(isMeaningful)
  const results = message.content
    .flatMap((item) => (item.type === "tool" && !item.provider?.executed ? toolResult(item, reuse) : []))
    .map((result) => Message.tool(result))
  // Each tool item puts a call into the content, and the filter keeps calls. Without content there
  // are thus no results either, and the message vanishes.
  if (content.length === 0) return results
  // Depends on the model being called, not on the one that gave the answer.
  const native = wantsThoughts(model.id) ? { openaiCompatible: { reasoning_content: "" } } : undefined
  return [Message.make({ id: message.id, role: "assistant", content, metadata: message.metadata, native }), ...results]
}

export const toLLMMessage = (message: SessionMessage.Message, model: Model): Array<Message> => {
  const user = (content: string | ReadonlyArray<ContentPart>, metadata = message.metadata) => [
    Message.make({ id: message.id, role: "user", content, metadata }),
  ]
  switch (message.type) {
    case "agent-switched":
    case "model-switched":
      return []
    case "user": {
      const { text, files = [], agents = [], metadata } = message
      const content = [Message.text(text), ...files.map(Attachment.toPart)]
      // Agents travel in the metadata, where they replace a field of the same name; the text is
      // left alone.
      return user(content, agents.length > 0 ? { ...metadata, agents } : metadata)
    }
    case "synthetic":
      return user(message.text)
    case "system":
      return [Message.system(message.text)]
    // The command "ls" with the output "a.ts" reads "Shell command: ls", a blank line, then
    // "a.ts".
    case "shell":
      return user(`Shell command: ${message.command}\n\n${message.output}`)
    case "compaction":
      return user(checkpoint(message))
    case "assistant":
      return assistant(message, model)
  }
}

export const toLLMMessages = (messages: ReadonlyArray<SessionMessage.Message>, model: Model) =>
  messages.flatMap((message) => toLLMMessage(message, model))
