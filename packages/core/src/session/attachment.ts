// The files of a prompt: what type each has, and in which form a model gets it. An attachment stays in the history, so one
// that the LLM client refused would fail every later turn too.
import { IMAGE_MIMES, validateMedia } from "@zodezidez/llm/protocols/utils/media"
import type { MediaPart, TextPart } from "@zodezidez/llm/schema/messages"
import type { FileAttachment, Prompt } from "@zodezidez/schema/prompt"
import type * as Input from "@zodezidez/schema/prompt-input"
import { Option } from "effect"
import { mimeType } from "../util/mime-type.ts"

const isData = (uri: string) => /^data:/i.test(uri)

export const mimeOf = ({ uri, name }: Input.FileAttachment) => {
  const declared = /^data:([^;,]+)[;,]/i.exec(uri)?.[1]
  if (declared) return declared
  const target = URL.parse(uri)?.pathname ?? name ?? uri
  return target.endsWith("/") ? "application/x-directory" : mimeType(target)
}

export const resolvePrompt = ({ files, ...rest }: Input.PromptInput): Prompt => ({
  ...rest,
  ...(files && { files: files.map((file) => ({ ...file, mime: mimeOf(file) })) }),
})

/** Names a file in a line of text. A "data:" URI is the file itself, and no name. */
export const describe = ({ mime, name, uri }: { mime: string; name?: string | undefined; uri?: string }) => {
  const label = name ?? (uri === undefined || isData(uri) ? undefined : uri)
  return label === undefined ? `[Attached ${mime}]` : `[Attached ${mime}: ${label}]`
}

const TEXT_TYPE = /^text\/|[/+](json|xml|yaml)$|^application\/(x-)?(javascript|typescript|toml|sh|sql|yaml)$/i

/** Escapes stand for bytes, and a "%" that begins none for itself. */
const unescaped = (text: string) =>
  text.replace(/%[0-9a-f]{2}[%0-9a-f]*/gi, (run) => {
    const bytes = run.replace(/%([0-9a-f]{2})/gi, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)))
    return Buffer.from(bytes, "latin1").toString()
  })

const textOf = (uri: string) => {
  const comma = uri.indexOf(",")
  const payload = unescaped(uri.slice(comma + 1))
  return /;base64$/i.test(uri.slice(0, comma)) ? Buffer.from(payload, "base64").toString() : payload
}

/** All three protocols of the runner take these types, and no others. */
const asMedia = Option.liftThrowable((part: MediaPart) => validateMedia("Attachment", part, IMAGE_MIMES))

export const toPart = (file: FileAttachment): MediaPart | TextPart => {
  const { uri, mime, name, description } = file
  if (!isData(uri)) return { type: "text", text: describe(file) }
  if (TEXT_TYPE.test(mime)) return { type: "text", text: `${describe(file)}\n${textOf(uri)}` }
  const metadata = description === undefined ? undefined : { description }
  const media: MediaPart = { type: "media", mediaType: mime, data: uri, filename: name, metadata }
  return Option.isSome(asMedia(media)) ? media : { type: "text", text: describe(file) }
}
