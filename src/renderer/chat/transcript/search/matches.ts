// Which rows of a transcript hold a query. Reasoning and tool calls are not searched.
import { perRow, type Row, visibleBlocksOf } from "../rows/rows.ts"

export interface SearchMatch {
  /** The row's position. */
  index: number
  messageID: string
}

const searchableRowText = perRow((row) => {
  if (row.role === "user") return row.text.toLocaleLowerCase()
  const texts = visibleBlocksOf(row).flatMap((block) => (block.type === "text" ? block.text : []))
  return texts.join("\n").toLocaleLowerCase()
})

export function findSearchMatches(rows: readonly Row[], query: string): SearchMatch[] {
  const needle = query.trim().toLocaleLowerCase()
  if (!needle) return []
  return rows.flatMap((row, index) => (searchableRowText(row).includes(needle) ? { index, messageID: row.id } : []))
}
