// Media types: which are pictures and documents that models can take, and what a file really holds.

/** What models get as an attachment, and not as text. */
export const isMedia = (mime: string) => mime.startsWith("image/") || isPdfAttachment(mime)

/** Pictures made of pixels. */
export const isImageAttachment = (mime: string) =>
  mime.startsWith("image/") && mime !== "image/svg+xml" && mime !== "image/vnd.fastbidsheet"

export const isPdfAttachment = (mime: string) => mime === "application/pdf"

const signatures = [
  ["image/png", "\x89PNG\r\n\x1a\n"],
  ["image/jpeg", "\xff\xd8\xff"],
  ["image/gif", "GIF8"],
  ["image/bmp", "BM"],
  ["application/pdf", "%PDF-"],
] as const

/** The type that the first bytes of a file show, or else the one that its name suggests. */
export const sniffAttachmentMime = (bytes: Uint8Array, fallback: string) => {
  const start = Buffer.from(bytes.subarray(0, 12)).toString("latin1")
  const known = signatures.find(([, signature]) => start.startsWith(signature))
  if (known) return known[0]
  return start.startsWith("RIFF") && start.startsWith("WEBP", 8) ? "image/webp" : fallback
}
