// Turns what MCP servers answer into text for the model and files beside it.
import { isRecord } from "@zodezidez/llm/utils/record"
import { attachmentOf } from "../../tool/attachment.ts"
import type { Attachment } from "../../tool/tool.ts"

/**
 * Counted in decoded bytes, not in characters of base64, which take a third more. A blob of
 * exactly this size is still attached.
 */
export const MAX_MCP_RESOURCE_BLOB_BYTES = 10 * 1024 * 1024

/**
 * Applies to blobs of resources. Images that a tool returns directly are attached without a look
 * at this set.
 */
export const SUPPORTED_MCP_RESOURCE_ATTACHMENT_MIMES: ReadonlySet<string> = new Set([
  "application/pdf",
  "image/gif",
  "image/jpeg",
  "image/png",
  "image/webp",
])

/** The bytes that a base64 text stands for. */
export const base64Size = (text: string): number => {
  // Servers may break base64 into lines; the breaks stand for no bytes.
  const characters = text.replace(/\s+/g, "")
  // Each "=" at the end stands for a byte that isn't there.
  const padding = characters.endsWith("==") ? 2 : characters.endsWith("=") ? 1 : 0
  // Four characters carry three bytes: "TQ==" gives 3 - 2 = 1. The lower bound keeps a malformed
  // text such as "=" from counting as -1.
  return Math.max(0, Math.floor((characters.length * 3) / 4) - padding)
}

/**
 * Rounds up from 1 KB on, so 1025 bytes are "2 KB". A size just over a limit is thus never written
 * as the limit itself.
 */
export const formatBytes = (bytes: number): string => {
  if (bytes < 1024) return `${bytes} B`
  if (bytes < 1024 ** 2) return `${Math.ceil(bytes / 1024)} KB`
  return `${Math.ceil(bytes / 1024 ** 2)} MB`
}

/** Pieces of text, and the files that go with them. */
export interface Content {
  readonly texts: ReadonlyArray<string>
  readonly attachments: ReadonlyArray<Attachment>
}

const only = (text: string): Content => ({ texts: [text], attachments: [] })

/**
 * Keeps the order of the pieces, texts and files each for themselves. No contents give two empty
 * lists.
 */
const join = (contents: ReadonlyArray<Content>): Content => ({
  texts: contents.flatMap(({ texts }) => texts),
  attachments: contents.flatMap(({ attachments }) => attachments),
})

/**
 * Servers can send anything, so a field of the wrong type is treated like one that is missing.
 */
const text = (value: unknown) => (typeof value === "string" ? value : undefined)

const DEFAULT_MIME = "application/octet-stream"

/** What can't be attached is named in the text. */
export const fromBlob = (uri: string, mime: string, blob: string): Content => {
  // Worked out from the length of the text, without decoding a blob that may be huge.
  const size = base64Size(blob)
  const omitted = `[Binary MCP resource omitted: ${uri} (${mime}, ${formatBytes(size)})`
  // The type is checked first: an unsupported blob that is also too large is reported for its
  // type.
  if (!SUPPORTED_MCP_RESOURCE_ATTACHMENT_MIMES.has(mime)) return only(`${omitted} is not a supported attachment type]`)
  if (size > MAX_MCP_RESOURCE_BLOB_BYTES) {
    return only(`${omitted} exceeds ${formatBytes(MAX_MCP_RESOURCE_BLOB_BYTES)}]`)
  }
  // The text names the file as well, so the model can tell which resource the attachment belongs
  // to.
  return {
    texts: [`[Binary MCP resource attached: ${uri} (${mime})]`],
    attachments: [{ ...attachmentOf(mime, blob), filename: uri }],
  }
}

/** Takes the answer to reading a resource. */
export const formatMcpResourceContent = (server: string, requested: string, result: { readonly contents: unknown }) => {
  // Accepts a list or a single item. Anything that isn't a record is dropped, so undefined gives
  // no items and the count below covers usable ones only.
  const items = [result.contents].flat().filter(isRecord)
  const { texts, attachments } = join(
    items.map((item) => {
      const uri = text(item.uri) ?? requested
      const mime = text(item.mimeType) ?? DEFAULT_MIME
      // Text wins over a blob in the same item. An empty text counts as text too and still gives
      // the two heading lines.
      if (typeof item.text === "string") return only(`Resource: ${uri}\nMIME: ${mime}\n${item.text}`)
      if (typeof item.blob === "string") return fromBlob(uri, mime, item.blob)
      return only(`[MCP resource content without text or blob: ${uri}]`)
    }),
  )
  return {
    contents: items.length,
    attachments,
    text: texts.join("\n\n") || `MCP resource ${requested} from ${server} returned no contents.`,
  }
}

/** Takes the content of a tool's result; kinds that no model takes are left out. */
export const fromToolResult = (content: unknown): Content =>
  join(
    (Array.isArray(content) ? content : []).filter(isRecord).map((item): Content => {
      if (item.type === "text") return only(text(item.text) ?? "")
      // Taken with whatever type the server names, or the default one; neither size nor type is
      // checked as it is for resources.
      if (item.type === "image") {
        return { texts: [], attachments: [attachmentOf(text(item.mimeType) ?? DEFAULT_MIME, text(item.data) ?? "")] }
      }
      if (item.type !== "resource" || !isRecord(item.resource)) return { texts: [], attachments: [] }
      const { resource } = item
      const uri = text(resource.uri) ?? ""
      const blob = text(resource.blob)
      // Unlike in `formatMcpResourceContent`, text and blob are both kept, the text without a
      // heading. Empty ones are skipped, so a resource with neither adds nothing.
      return join([
        ...(text(resource.text) ? [only(text(resource.text)!)] : []),
        ...(blob ? [fromBlob(uri, text(resource.mimeType) ?? DEFAULT_MIME, blob)] : []),
      ])
    }),
  )
