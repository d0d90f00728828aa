// Checks the pictures, sounds and files of a request against what a protocol takes, and brings them into one form.
import type { ToolContent } from "@zodezidez/schema/llm"
import type { MediaPart } from "../../schema/messages.ts"
import { invalidRequest } from "../shared.ts"

export const IMAGE_MIMES = ["image/png", "image/jpeg", "image/gif", "image/webp"]
export const VIDEO_MIMES = ["video/mp4", "video/webm", "video/quicktime"]
export const AUDIO_MIMES = ["audio/wav", "audio/mp3", "audio/aiff", "audio/aac", "audio/ogg", "audio/flac"]
export const MEDIA_MIMES = [...IMAGE_MIMES, ...VIDEO_MIMES, ...AUDIO_MIMES]

export const MAX_MEDIA_ENCODED_BYTES = 28 * 1024 * 1024
export const MAX_MEDIA_DECODED_BYTES = 20 * 1024 * 1024

export interface Media {
  readonly mime: string
  readonly base64: string
  readonly dataUrl: string
  readonly bytes: Uint8Array
}

// Searches for a wrong character: a pattern that matches the groups of four overflows the stack on a large file.
const isBase64Text = (text: string) => {
  const padding = text.endsWith("==") ? 2 : text.endsWith("=") ? 1 : 0
  return !/[^A-Za-z0-9+/]/.test(text.slice(0, text.length - padding))
}

export const validateMedia = (label: string, part: MediaPart, supported: ReadonlyArray<string>): Media => {
  const refusal = (message: string) => invalidRequest(`${label} ${message}`)
  const mime = part.mediaType.toLowerCase()
  if (!supported.includes(mime)) throw refusal(`does not support media type ${part.mediaType}`)

  const checkSize = (bytes: Uint8Array) => {
    if (bytes.length <= MAX_MEDIA_DECODED_BYTES) return bytes
    throw refusal(`media exceeds the ${MAX_MEDIA_DECODED_BYTES} byte decoded limit`)
  }
  const payload = (data: MediaPart["data"]) => {
    if (typeof data !== "string") return Buffer.from(checkSize(data)).toString("base64")
    if (!data.startsWith("data:")) return data
    const [head, type] = /^data:([^;,]+);base64,/.exec(data) ?? []
    const text = data.slice(head?.length)
    if (!type || !isBase64Text(text)) throw refusal("media data URL must contain valid base64")
    if (type.toLowerCase() !== mime) throw refusal(`media type ${part.mediaType} does not match data URL type ${type}`)
    return text
  }

  const base64 = payload(part.data)
  if (Buffer.byteLength(base64) > MAX_MEDIA_ENCODED_BYTES) {
    throw refusal(`media exceeds the ${MAX_MEDIA_ENCODED_BYTES} byte encoded limit`)
  }
  if (!base64 || base64.length % 4 !== 0 || !isBase64Text(base64)) throw refusal("media must contain valid base64")
  const bytes = Buffer.from(base64, "base64")
  checkSize(bytes)
  if (bytes.toString("base64") !== base64) throw refusal("media must contain canonical base64")
  return { mime, base64, dataUrl: `data:${mime};base64,${base64}`, bytes }
}

/** A file among the content of a tool's result. */
export const toolFile = ({ mime, uri, name }: Extract<ToolContent, { readonly type: "file" }>): MediaPart => ({
  type: "media",
  mediaType: mime,
  data: uri,
  filename: name,
})

/** The content of a tool's result as the parts of a message. */
export const toolContentParts = (content: ReadonlyArray<ToolContent>) =>
  content.map((item) => (item.type === "text" ? item : toolFile(item)))
