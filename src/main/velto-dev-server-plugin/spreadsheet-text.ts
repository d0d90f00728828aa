// The upper left corner of a workbook's first sheets, as lines of text.
import { type CellObject, read, utils, type WorkSheet } from "@e965/xlsx"

const MAX_SPREADSHEET_SHEETS = 5
const MAX_SPREADSHEET_ROWS = 200
const MAX_SPREADSHEET_COLUMNS = 40

/**
 * By its mark, or else by the half of each character that stays below 8 in Latin and Cyrillic text. Some databases
 * export an empty text as a zero byte, so a few of them are no sign.
 */
const utf16 = (bytes: Uint8Array) => {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return "utf-16le"
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return "utf-16be"
  const sample = bytes.subarray(0, 4096)
  const small = [0, 0]
  for (const [index, byte] of sample.entries()) if (byte < 8) small[index % 2]!++
  const surplus = small[1]! - small[0]!
  if (Math.abs(surplus) <= sample.length / 4) return undefined
  return surplus > 0 ? "utf-16le" : "utf-16be"
}

/** Given bytes, the reader garbles Cyrillic. */
const decodeCsv = (bytes: Uint8Array) => {
  const encoding = utf16(bytes)
  if (encoding) return new TextDecoder(encoding).decode(bytes)
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes)
  } catch {
    return new TextDecoder("windows-1251").decode(bytes)
  }
}

const cellText = (cell: CellObject | undefined) => (cell ? utils.format_cell(cell).replace(/\s+/g, " ").trim() : "")

const showing = (most: number, count: number, what: string) =>
  count > most ? `\n\n[Showing ${most} of ${count} ${what}.]` : ""

const sheetBlock = (name: string, sheet: WorkSheet | undefined) => {
  const range = sheet?.["!ref"]
  const { s: start, e: end } = utils.decode_range(range ?? "A1")
  const length = Math.min(end.c - start.c + 1, MAX_SPREADSHEET_COLUMNS)
  // The cells that exist, not the range: one stray cell makes that billions large.
  const data: Array<Array<CellObject | undefined> | undefined> = sheet?.["!data"] ?? []
  const rows = data.filter((row) => row?.some((cell) => cell?.v !== undefined && cell.v !== ""))
  const lines = rows
    .slice(0, MAX_SPREADSHEET_ROWS)
    .map((row) => Array.from({ length }, (_, column) => cellText(row?.[start.c + column])).join(" | "))
  const body = lines.length > 0 ? lines.join("\n") : "(empty sheet)"
  return `## ${name}\nRange: ${range ?? "empty"}\n\n${body}${showing(MAX_SPREADSHEET_ROWS, rows.length, "rows")}`
}

export const spreadsheetText = (bytes: Uint8Array, extension: string) => {
  const { SheetNames: names, Sheets: sheets } =
    extension === ".csv"
      ? read(decodeCsv(bytes), { type: "string", raw: true, dense: true })
      : read(bytes, { type: "buffer", cellDates: true, dense: true })
  const blocks = names.slice(0, MAX_SPREADSHEET_SHEETS).map((name) => sheetBlock(name, sheets[name]))
  const body = blocks.join("\n\n") || "(empty workbook)"
  return `# ${extension.slice(1).toUpperCase()}\n\n${body}${showing(MAX_SPREADSHEET_SHEETS, names.length, "sheets")}`
}
