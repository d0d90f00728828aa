// Small documents of each kind, staged in a project as the desktop does it.
import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import XLSX from "@e965/xlsx"

/**
 * Answers the path as the tool expects it, relative to the project and with "/". It may be called
 * repeatedly for one project, since an existing directory is no error.
 */
export const stage = (directory: string, name: string, content: Uint8Array | string) => {
  mkdirSync(join(directory, ".zodezidez/documents"), { recursive: true })
  const path = `.zodezidez/documents/${name}`
  writeFileSync(join(directory, path), content)
  return path
}

/**
 * Each entry becomes a sheet, in the order of the keys. No rows give an empty sheet, and a null
 * leaves its cell out.
 */
export const xlsx = (sheets: Record<string, unknown[][]>): Buffer => {
  const book = XLSX.utils.book_new()
  for (const [name, rows] of Object.entries(sheets))
    XLSX.utils.book_append_sheet(book, XLSX.utils.aoa_to_sheet(rows), name)
  return XLSX.write(book, { type: "buffer", bookType: "xlsx" })
}

/**
 * The text goes into the XML as it is, so the caller escapes it. That also lets a test close the
 * text element and add markup of its own.
 */
export const docx = (escapedText: string): Buffer => {
  const namespace = "http://schemas.openxmlformats.org/wordprocessingml/2006/main"
  const body = `<w:document xmlns:w="${namespace}"><w:body><w:p><w:r><w:t>${escapedText}</w:t></w:r></w:p></w:body></w:document>`
  const archive = XLSX.CFB.utils.cfb_new()
  // The main part is the only one added, without relationships or styles, so a reader has to find
  // it by its usual path.
  XLSX.CFB.utils.cfb_add(archive, "/word/document.xml", Buffer.from(body))
  return XLSX.CFB.write(archive, { type: "buffer", fileType: "zip" })
}

/**
 * It has no cross-reference table, so a reader has to find the objects by scanning. `Length 39`
 * counts the characters of the line between `stream` and `endstream` and must change with that
 * line.
 */
const pdf = `%PDF-1.4
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 200 200] /Contents 4 0 R
/Resources <</Font <</F <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>>>>>>> endobj
4 0 obj <</Length 39>> stream
BT /F 12 Tf 20 100 Td (Hello PDF) Tj ET
endstream endobj
trailer <</Root 1 0 R>>
%%EOF`

/** Answers the paths of a CSV, a DOCX, an XLSX and a PDF. */
export const stageSamples = (directory: string) => [
  stage(directory, "таблица.csv", "Имя;Код\r\nЁж;007\r\n"),
  stage(directory, "a.docx", docx("Договор: a &lt; b &amp; c")),
  stage(directory, "a.XLSX", xlsx({ Лист: [["Итого", 42]] })),
  stage(directory, "a.pdf", pdf),
]
