// What a tool call leaves on its part, whatever kind of tool it was.
import type { LLMEvent } from "@zodezidez/llm/schema/events"
import { isRecord } from "@zodezidez/llm/utils/record"
import * as SessionV1 from "@zodezidez/schema/v1/session"
import { Schema } from "effect"
import type { Attachment } from "../../tool/tool.ts"
import type { ToolOutput } from "./record.ts"

type Event<Type extends LLMEvent["type"]> = Extract<LLMEvent, { readonly type: Type }>

const isFilePart = Schema.is(SessionV1.FilePart)

/** Our own tools answer with a record that has an `output`; a provider's tools with anything. */
export const toolResultOutput = ({ name, result }: Event<"tool-result">): ToolOutput => {
  const value: unknown = result.value
  if (isRecord(value) && typeof value.output === "string") {
    const { title, metadata, output, attachments } = value
    return {
      title: typeof title === "string" ? title : name,
      metadata: isRecord(metadata) ? metadata : {},
      output,
      attachments: Array.isArray(attachments) ? attachments.filter((each) => isFilePart(each)) : [],
    }
  }
  return {
    title: name,
    metadata: result.type === "json" && isRecord(value) ? value : {},
    output: typeof value === "string" ? value : (JSON.stringify(value) ?? ""),
  }
}

/** Gives the files of a result their place in a message. */
export const placeFiles = <R extends { readonly attachments?: ReadonlyArray<Attachment> | undefined }>(
  result: R,
  message: Pick<SessionV1.FilePart, "sessionID" | "messageID">,
) => ({
  ...result,
  attachments: result.attachments?.map((file) => ({ ...file, ...message, id: SessionV1.PartID.ascending() })),
})

/** The end of a call that has worked. */
export const completedState = (
  { input, time: { start } }: SessionV1.ToolStateRunning,
  { title, metadata, output, attachments = [] }: ToolOutput,
  end: number,
): SessionV1.ToolStateCompleted => ({
  status: "completed",
  ...{ input, output, metadata, title },
  time: { start, end },
  ...(attachments.length > 0 && { attachments }),
})

export const failedState = (
  { input, metadata, time: { start } }: SessionV1.ToolStateRunning,
  error: string,
  end: number,
): SessionV1.ToolStateError => ({
  status: "error",
  ...{ input, error },
  ...(metadata && { metadata }),
  time: { start, end },
})

export const omittedNote = (count: number) =>
  count === 0
    ? ""
    : `\n\n[${count} image${count === 1 ? "" : "s"} omitted: could not be resized below the image size limit.]`

/** As many calls of one tool with one input, directly after each other, look like a model that goes round in circles. */
export const DOOM_LOOP_THRESHOLD = 3

/** Whether the newest of these parts, among them the call's own, repeat the call. */
export const isRepetition = (parts: ReadonlyArray<SessionV1.Part>, tool: string, input: unknown) => {
  const last = parts.slice(-DOOM_LOOP_THRESHOLD)
  const wanted = JSON.stringify(input)
  return (
    last.length === DOOM_LOOP_THRESHOLD &&
    last.every(
      (part) =>
        part.type === "tool" &&
        part.tool === tool &&
        part.state.status !== "pending" &&
        JSON.stringify(part.state.input) === wanted,
    )
  )
}
