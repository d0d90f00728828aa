// Images and files that the model can't read become texts, so that it tells the user instead of failing.
import type { Modality, Model } from "../record.ts"
import { type Messages, mapParts, type Part } from "./message-list.ts"

export const unsupportedParts = (messages: Messages, model: Model): Messages =>
  messages.map((message) =>
    message.role === "user" ? mapParts(message, (part) => readable(part, model.capabilities.input)) : message,
  )

const readable = (part: Part, input: Model["capabilities"]["input"]): Part => {
  if (part.type !== "image" && part.type !== "file") return part
  const image = part.type === "image" ? dataText(part.image) : ""
  const type = part.type === "image" ? dataType(image) : part.mediaType
  const modality = mimeToModality(type)
  // The SDK turns images into files, and then only the payload is left.
  if (isEmptyData(image) || (modality === "image" && part.type === "file" && isEmptyFile(part.data))) {
    return { type: "text", text: "ERROR: Image file is empty or corrupted. Please provide a valid image." }
  }
  if (!modality || input[modality]) return part
  const name = part.type === "file" && part.filename ? `"${part.filename}"` : modality
  return {
    type: "text",
    text: `ERROR: Cannot read ${name} (this model does not support ${modality} input). Inform the user.`,
  }
}

/** Bytes have no text, and making one of them would be slow. */
const dataText = (data: unknown) => (typeof data === "string" || data instanceof URL ? String(data) : "")

const isEmptyData = (url: string) => url.startsWith("data:") && url.endsWith(";base64,")
const isEmptyFile = (data: unknown) => data === "" || isEmptyData(dataText(data))

const dataType = (url: string) => url.split(";", 1)[0]!.replace("data:", "")

const mimeToModality = (type: string): Modality | undefined => {
  if (type === "application/pdf") return "pdf"
  return (["image", "audio", "video"] as const).find((modality) => type.startsWith(`${modality}/`))
}
