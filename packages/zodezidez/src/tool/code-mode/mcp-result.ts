// What a script gets of an MCP tool's result. Files go past the script, to the result of `execute`.
import type { CallToolResult, ContentBlock } from "@modelcontextprotocol/sdk/types.js"
import { attachmentOf } from "../attachment.ts"
import type { Attachment } from "../tool.ts"

const lastSegment = (uri: string) => uri.split(/[?#]/, 1)[0]!.split("/").findLast(Boolean)

const read = (block: ContentBlock): string | Attachment | undefined => {
  switch (block.type) {
    case "text":
      return block.text
    case "image":
    case "audio":
      return attachmentOf(block.mimeType, block.data)
    case "resource_link":
      return `${block.name}: ${block.uri}`
    case "resource": {
      const { resource } = block
      // Tests for the key and not the value, so an empty text is still text.
      if ("text" in resource) return resource.text
      const filename = lastSegment(resource.uri)
      return {
        ...attachmentOf(resource.mimeType ?? "application/octet-stream", resource.blob),
        ...(filename && { filename }),
      }
    }
  }
}

export const projectMcpResult = (result: CallToolResult, collect: (file: Attachment) => void): unknown => {
  const parts = (result.content ?? []).map(read)
  const texts = parts.filter((part) => typeof part === "string")
  const files = parts.filter((part) => typeof part === "object")
  // Comes before the returns, so files are kept even when structured content or text becomes the
  // value.
  for (const file of files) collect(file)
  if (result.structuredContent != null) return result.structuredContent
  if (texts.length > 0) return texts.join("\n")
  if (files.length === 0) return null
  // One image and one sound give "[2 files attached to the result]"; "image" needs all of them to
  // be images.
  const noun = files.every(({ mime }) => mime.startsWith("image/")) ? "image" : "file"
  return `[${files.length} ${noun}${files.length === 1 ? "" : "s"} attached to the result]`
}
