// The pictures and documents that Bedrock takes, as its blocks.
import type { MediaPart } from "../../schema/messages.ts"
import { invalidRequest } from "../shared.ts"
import { validateMedia } from "../utils/media.ts"
import type { Document, Image } from "./body.ts"

export const LABEL = "Bedrock Converse"

/**
 * Keys are in lower case to match the lowered type in `lowerMedia`. "image/jpg" is not a
 * registered type but is accepted as JPEG.
 */
const images = new Map<string, Image["image"]["format"]>([
  ["image/png", "png"],
  ["image/jpeg", "jpeg"],
  ["image/jpg", "jpeg"],
  ["image/gif", "gif"],
  ["image/webp", "webp"],
])

const documents = new Map<string, Document["document"]["format"]>([
  ["application/pdf", "pdf"],
  ["text/csv", "csv"],
  ["application/msword", "doc"],
  ["application/vnd.openxmlformats-officedocument.wordprocessingml.document", "docx"],
  ["application/vnd.ms-excel", "xls"],
  ["application/vnd.openxmlformats-officedocument.spreadsheetml.sheet", "xlsx"],
  ["text/html", "html"],
  ["text/plain", "txt"],
  ["text/markdown", "md"],
])

/**
 * Images are looked up before documents, and the type is compared without regard to case.
 */
export const lowerMedia = (part: MediaPart): Image | Document => {
  const mime = part.mediaType.toLowerCase()
  // Called only once a format is found, so an unsupported type is reported as such before its data
  // is looked at. The type just matched is the only one that the validation allows.
  const source = () => ({ bytes: validateMedia(LABEL, part, [mime]).base64 })
  const image = images.get(mime)
  if (image) return { image: { format: image, source: source() } }
  const format = documents.get(mime)
  // The block requires a name, so a PDF without a filename is called "document.pdf".
  if (format) return { document: { format, name: part.filename ?? `document.${format}`, source: source() } }
  const kind = mime.startsWith("image/") ? "image media" : "media"
  // Shows the type as the caller wrote it, not in lower case.
  throw invalidRequest(`${LABEL} does not support ${kind} type ${part.mediaType}`)
}
