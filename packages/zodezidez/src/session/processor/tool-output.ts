// What a tool call leaves on its part, whatever kind of tool it was.
import { errorMessage } from "@zodezidez/core/util/error-format"
import type { LLMEvent } from "@zodezidez/llm/schema/events"
import { isRecord } from "@zodezidez/llm/utils/record"
import * as SessionV1 from "@zodezidez/schema/v1/session"
import { Schema } from "effect"
import { refusalMark } from "../../tool/refusal.ts"
import type { Attachment } from "../../tool/tool.ts"
import type { ToolOutput } from "./record.ts"

type Event<Type extends LLMEvent["type"]> = Extract<LLMEvent, { readonly type: Type }>

const isFilePart = Schema.is(SessionV1.FilePart)

/** Our own tools answer with a record that has an `output`; a provider's tools with anything. */
export const toolResultOutput = ({ name, result }: Event<"tool-result">): ToolOutput => {
  const value: unknown = result.value
  // A record whose `output` is not a string takes the path below: a JSON result of { output: 5 }
  // is kept whole as metadata, and its output becomes the text {"output":5}.
  if (isRecord(value) && typeof value.output === "string") {
    const { title, metadata, output, attachments } = value
    // The fields are checked one by one, as nothing vouches for their types. A wrong title gives
    // way to the tool's name, and attachments that don't match the schema are dropped without an
    // error.
    return {
      title: typeof title === "string" ? title : name,
      metadata: isRecord(metadata) ? metadata : {},
      output,
      attachments: Array.isArray(attachments) ? attachments.filter((each) => isFilePart(each)) : [],
    }
  }
  // `JSON.stringify` gives undefined for an undefined value, so the fallback keeps `output` a
  // string.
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

/**
 * The end of a call that has failed. Metadata gathered while it ran is kept, and the refusal mark
 * is spread last, so the mark wins where both have a key. With neither, the state has no
 * `metadata` at all.
 */
export const failedState = (
  { input, metadata, time: { start } }: SessionV1.ToolStateRunning,
  error: unknown,
  end: number,
): SessionV1.ToolStateError => {
  const mark = refusalMark(error)
  return {
    status: "error",
    ...{ input, error: errorMessage(error) },
    ...((metadata || mark) && { metadata: { ...metadata, ...mark } }),
    time: { start, end },
  }
}

/**
 * The text is appended to a tool's output as it stands, hence the leading blank line. Of 3
 * attachments with 1 that fits, the count is 2 and the note says "2 images"; a count of 0 leaves
 * the output unchanged.
 */
export const omittedNote = (count: number) =>
  count === 0
    ? ""
    : `\n\n[${count} image${count === 1 ? "" : "s"} omitted: could not be resized below the image size limit.]`
