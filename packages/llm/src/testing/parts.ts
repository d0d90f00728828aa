// Parts and messages that the tests of several protocols send.
import { type ContentPart, Message, ToolCallPart } from "../schema/messages.ts"

export const PNG = "iVBORw0KGgo="
export const PNG_URL = `data:image/png;base64,${PNG}`
/**
 * Holds the same text as `update`, with its `<` escaped so that it can't be taken for a tag.
 */
export const UPDATE = "<system-update>\na &lt; b\n</system-update>"

/**
 * The capitals differ from the type in `PNG_URL`, so the two only match once the case is evened
 * out.
 */
export const image: ContentPart = { type: "media", mediaType: "image/PNG", data: PNG }
export const tool = {
  name: "read",
  description: "Reads",
  inputSchema: { type: "object", properties: { path: { type: "string" } } },
}
export const update = Message.system("a < b")
/**
 * The id is also the path, so calls with different ids differ in their input too.
 */
export const call = (id: string) => ToolCallPart.make({ id, name: "read", input: { path: id } })

/** A result with a text and a picture. */
export const pictured = (id: string, mime = "image/png") =>
  Message.tool({
    id,
    name: "read",
    resultType: "content",
    result: [
      { type: "text", text: "x" },
      { type: "file", mime, uri: PNG },
    ],
  })

/**
 * The error value is an object, not a string.
 */
export const failed = (id: string) => Message.tool({ id, name: "read", resultType: "error", result: { code: 1 } })
