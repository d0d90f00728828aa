// A document's text for the model. Each format's library is loaded only for a file of that format.
import { readFile } from "node:fs/promises"
import { head } from "@zodezidez/core/util/cut"

/**
 * Counted in UTF-16 code units, as `length` gives them.
 */
const MAX_DOCUMENT_OUTPUT_LENGTH = 60_000

const characters: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', "#39": "'" }

/**
 * The order matters: tags go before entities are decoded, or an escaped `&lt;b&gt;` would turn
 * into a tag and vanish. Entities are decoded in a single pass, so `&amp;lt;` ends as `&lt;` and
 * not as `<`.
 */
export const documentHtmlToText = (html: string) =>
  html
    .replace(/<\/?(?:table|tr|p|h[1-6]|[uo]l|li)\b[^>]*>|<br\s*\/?\s*>/gi, "\n")
    .replace(/<t[dh][^>]*>/gi, " | ")
    .replace(/<[^>]*>/g, "")
    .replace(/&(amp|lt|gt|quot|#39);/g, (_, name: string) => characters[name]!)
    .replace(/(?<![ \t])[ \t]+\n/g, "\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim()

/**
 * Line ends and outer space are settled before counting. The note comes on top of the limit, so a
 * cut text is slightly longer than 60,000.
 */
export const boundedDocumentOutput = (raw: string) => {
  const text = raw.replaceAll("\r\n", "\n").trim()
  if (text.length <= MAX_DOCUMENT_OUTPUT_LENGTH) return text
  const note = `[Document output truncated at ${MAX_DOCUMENT_OUTPUT_LENGTH.toLocaleString()} characters.]`
  return `${head(text, MAX_DOCUMENT_OUTPUT_LENGTH)}\n\n${note}`
}

const pdfText = async (bytes: Buffer) => {
  const { extractText } = await import("unpdf")
  const { text: pages } = await extractText(new Uint8Array(bytes))
  return pages.join("\n\n")
}

const docxText = async (buffer: Buffer) => {
  const { default: mammoth } = await import("mammoth")
  // Pictures would be unpacked and encoded only to be removed with their tags.
  const convertImage = mammoth.images.imgElement(async () => ({ src: "" }))
  // Both breaks become `<br>`, which documentHtmlToText turns into a line end; otherwise "10", a
  // page break and "20" would run together as "1020".
  const styleMap = ["br[type='page'] => br", "br[type='column'] => br"]
  return documentHtmlToText((await mammoth.convertToHtml({ buffer }, { convertImage, styleMap })).value)
}

/**
 * Expects the extension in lower case with its dot, as stagedDocument gives it. Whatever is
 * neither PDF nor DOCX goes to the spreadsheet reader.
 */
export const extractDocument = async (file: string, extension: string) => {
  const bytes = await readFile(file)
  if (extension === ".pdf") return `# PDF\n\n${await pdfText(bytes)}`
  if (extension === ".docx") return `# DOCX\n\n${await docxText(bytes)}`
  return (await import("./spreadsheet-text.ts")).spreadsheetText(bytes, extension)
}
