// Turns stored messages into those of a model call.
import { head } from "@zodezidez/core/util/cut"
import type * as V1 from "@zodezidez/schema/v1/session"
import type { ModelMessage, ToolSet, UIMessage } from "ai"
import { Effect } from "effect"
import type * as Provider from "../../provider/provider.ts"
import { SYNTHETIC_ATTACHMENT_PROMPT } from "../../util/attachment-prompt.ts"
import { isMedia } from "../../util/media.ts"

type Entry = Omit<UIMessage, "id">
type EntryPart = Entry["parts"][number]
type Metadata = V1.TextPart["metadata"]

export interface Options {
  /** Names pictures and documents in place of sending them. */
  readonly stripMedia?: boolean | undefined
  /** The most characters of each tool's output. */
  readonly toolOutputMaxChars?: number | undefined
}

/** What a tool gave, as far as the provider takes it in a tool's result. */
type ToolOutput = string | { readonly text: string; readonly attachments: ReadonlyArray<V1.FilePart> }

type Model = Pick<Provider.Model, "id" | "providerID" | "api">

const everything = () => true
const images = (mime: string) => mime.startsWith("image/")
const mediaInResults: Readonly<Record<string, (mime: string, apiID: string) => boolean>> = {
  "@ai-sdk/anthropic": everything,
  "@ai-sdk/openai": everything,
  "@ai-sdk/amazon-bedrock/mantle": everything,
  "@ai-sdk/google-vertex/anthropic": everything,
  "@ai-sdk/amazon-bedrock": images,
  "@ai-sdk/xai": images,
  "@ai-sdk/google": (_, apiID) => apiID.includes("gemini-3") && !apiID.includes("gemini-2"),
}
const supportsMediaInToolResult = ({ api }: Model, mime: string) =>
  Object.hasOwn(mediaInResults, api.npm) && mediaInResults[api.npm]!(mime, api.id.toLowerCase())

const truncateToolOutput = (text: string, budget: number | undefined) => {
  if (!budget || text.length <= budget) return text
  const kept = head(text, budget)
  return `${kept}\n[Tool output truncated for compaction: omitted ${text.length - kept.length} chars]`
}

const toModelOutput = ({ output }: { readonly output: ToolOutput }) => {
  if (typeof output === "string") return { type: "text" as const, value: output }
  const media = output.attachments.filter(({ url }) => url.startsWith("data:") && url.includes(","))
  return {
    type: "content" as const,
    value: [
      ...(output.text ? [{ type: "text" as const, text: output.text }] : []),
      ...media.map(({ mime, url }) => ({
        type: "media" as const,
        mediaType: mime,
        data: url.slice(url.indexOf(",") + 1),
      })),
    ],
  }
}

/** Stands for a picture or a document that is not sent. */
export const attachedNote = ({ mime, filename = "file" }: Pick<V1.FilePart, "mime" | "filename">) =>
  `[Attached ${mime}: ${filename}]`

const filePart = ({ url, mime, filename }: V1.FilePart): EntryPart => ({
  type: "file",
  url,
  mediaType: mime,
  ...(filename !== undefined && { filename }),
})

const fromUser = (part: V1.Part, { stripMedia }: Options): ReadonlyArray<EntryPart> => {
  const text = (text: string) => [{ type: "text" as const, text }]
  switch (part.type) {
    case "text":
      return part.text && !part.ignored ? text(part.text) : []
    case "file":
      if (part.mime === "text/plain" || part.mime === "application/x-directory") return []
      return stripMedia && isMedia(part.mime) ? text(attachedNote(part)) : [filePart(part)]
    case "compaction":
      return text("What did we do so far?")
    case "subtask":
      return text("The following tool was executed by the user")
    default:
      return []
  }
}

/** An answer that broke off is worth sending only where the user stopped it and it had got somewhere. */
const isWorthSending = ({ error }: V1.Assistant, parts: ReadonlyArray<V1.Part>) =>
  !error ||
  (error.name === "MessageAbortedError" && parts.some(({ type }) => type !== "step-start" && type !== "reasoning"))

/** The parts of an answer, and the attachments of its tools that the provider takes from the user only. */
const fromAssistant = (info: V1.Assistant, parts: ReadonlyArray<V1.Part>, model: Model, options: Options) => {
  const isSameModel = info.providerID === model.providerID && info.modelID === model.id
  const isSigned = parts.some((part) => part.type === "reasoning" && part.metadata?.anthropic?.signature)
  const moved: Array<V1.FilePart> = []

  // What a provider adds is for its own model.
  const provider = (metadata: Metadata) => (isSameModel && metadata ? { providerMetadata: metadata } : {})

  const outputOf = ({ time, output, attachments = [] }: V1.ToolStateCompleted): ToolOutput => {
    if (time.compacted) return "[Old tool result content cleared]"
    const text = truncateToolOutput(output, options.toolOutputMaxChars)
    if (options.stripMedia) return text
    const isKept = ({ mime }: V1.FilePart) => !isMedia(mime) || supportsMediaInToolResult(model, mime)
    moved.push(...attachments.filter((attachment) => !isKept(attachment)))
    const kept = attachments.filter(isKept)
    return kept.length > 0 ? { text, attachments: kept } : text
  }

  const resultOf = ({ state }: V1.ToolPart) => {
    if (state.status === "completed") return { state: "output-available", output: outputOf(state) }
    if (state.status !== "error") return { state: "output-error", errorText: "[Tool execution was interrupted]" }
    const { interrupted, output } = state.metadata ?? {}
    return interrupted === true && typeof output === "string"
      ? { state: "output-available", output }
      : { state: "output-error", errorText: state.error }
  }

  const convert = (part: V1.Part): ReadonlyArray<EntryPart> => {
    switch (part.type) {
      case "text":
        // A signed answer must keep the places of its parts, and providers refuse empty ones and mere line ends.
        return [{ type: "text", text: part.text.trim() ? part.text : isSigned ? " " : "", ...provider(part.metadata) }]
      case "step-start":
        return [{ type: "step-start" }]
      case "reasoning":
        // They are about the summary. A provider that refuses thoughts would refuse the chat after each compaction, too.
        if (info.summary) return []
        if (isSameModel) return [{ type: "reasoning", text: part.text, ...provider(part.metadata) }]
        return part.text.trim() ? [{ type: "text", text: part.text }] : []
      case "tool": {
        const { providerExecuted, ...metadata } = part.metadata ?? {}
        const call = {
          type: `tool-${part.tool}`,
          toolCallId: part.callID,
          input: part.state.input,
          ...resultOf(part),
          ...(providerExecuted === true && { providerExecuted }),
          ...(isSameModel && Object.keys(metadata).length > 0 && { callProviderMetadata: metadata }),
        }
        return [call as EntryPart]
      }
      default:
        return []
    }
  }

  return { parts: parts.flatMap(convert), moved }
}

const toEntries = (messages: ReadonlyArray<V1.WithParts>, model: Model, options: Options): ReadonlyArray<Entry> =>
  messages.flatMap(({ info, parts }): ReadonlyArray<Entry> => {
    if (info.role === "user") return [{ role: "user", parts: parts.flatMap((part) => fromUser(part, options)) }]
    if (!isWorthSending(info, parts)) return []
    const answer = fromAssistant(info, parts, model, options)
    const media: ReadonlyArray<EntryPart> =
      answer.moved.length > 0
        ? [{ type: "text", text: SYNTHETIC_ATTACHMENT_PROMPT }, ...answer.moved.map(filePart)]
        : []
    return [
      { role: "assistant", parts: answer.parts },
      { role: "user", parts: [...media] },
    ]
  })

/** An answer whose server was killed at its first words has nothing else. Providers refuse it. */
const isEmpty = (part: EntryPart) => part.type === "step-start" || (part.type === "text" && part.text === "")

/** Takes the messages oldest first. */
export const toModelMessages = async (
  messages: ReadonlyArray<V1.WithParts>,
  model: Model,
  options: Options = {},
): Promise<Array<ModelMessage>> => {
  const entries = toEntries(messages, model, options).filter(({ parts }) => !parts.every(isEmpty))
  const names = new Set(
    messages.flatMap(({ parts }) => parts.flatMap((part) => (part.type === "tool" ? part.tool : []))),
  )
  const tools = Object.fromEntries([...names].map((name) => [name, { toModelOutput }]))
  const { convertToModelMessages } = await import("ai")
  return convertToModelMessages([...entries], { tools: tools as unknown as ToolSet })
}

export const toModelMessagesEffect = (...input: Parameters<typeof toModelMessages>) =>
  Effect.promise(() => toModelMessages(...input))
