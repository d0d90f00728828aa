// From a tree to the flat list of rows that is drawn.
import type { TreeEntry } from "../store/listings.ts"

export const ROW_HEIGHT = 28

export interface EntryRow {
  entry: TreeEntry
  depth: number
  open: boolean
}

/** An entry whose name is being typed. */
export interface NewEntry {
  kind: "file" | "folder"
  /** Empty for the root. */
  parent: string
}

export type TreeRow = EntryRow | { creating: NewEntry; depth: number }

/** No path begins with a slash. */
export const rowKey = (row: TreeRow) => ("entry" in row ? row.entry.path : `/${row.creating.kind}`)

/** Only what has been listed is searched. A directory stays for the sake of what it holds, and keeps only that. */
export function filterTree(entries: readonly TreeEntry[], search: string): readonly TreeEntry[] {
  const query = search.trim().toLowerCase()
  const filter = (entries: readonly TreeEntry[]) => {
    const kept: TreeEntry[] = []
    for (const entry of entries) {
      const children = entry.children && filter(entry.children)
      if (children?.length || entry.path.toLowerCase().includes(query))
        kept.push(children ? { ...entry, children } : entry)
    }
    return kept
  }
  return query ? filter(entries) : entries
}

export function treeRows(entries: readonly TreeEntry[], isOpen: (entry: TreeEntry) => boolean): EntryRow[] {
  const rows: EntryRow[] = []
  const add = (entries: readonly TreeEntry[], depth: number) => {
    for (const entry of entries) {
      const open = entry.type === "directory" && isOpen(entry)
      rows.push({ entry, depth, open })
      if (open) add(entry.children ?? [], depth + 1)
    }
  }
  add(entries, 0)
  return rows
}

/** The name input comes after everything that its folder shows. */
export function withNewEntry(rows: readonly EntryRow[], creating: NewEntry | undefined): readonly TreeRow[] {
  if (!creating) return rows
  if (!creating.parent) return [...rows, { creating, depth: 0 }]
  const parent = rows.findIndex(({ entry }) => entry.path === creating.parent)
  if (parent < 0) return rows
  const depth = rows[parent]!.depth + 1
  const next = rows.findIndex((row, index) => index > parent && row.depth < depth)
  const end = next < 0 ? rows.length : next
  return [...rows.slice(0, end), { creating, depth }, ...rows.slice(end)]
}

/** The entries beside crumb `index`, of which 0 is the project. None while a folder on the way is not listed. */
export function entriesBesideCrumb(files: readonly TreeEntry[], parts: readonly string[], index: number) {
  let entries = files
  for (const name of parts.slice(0, Math.max(0, index - 1))) {
    entries = entries.find((entry) => entry.name === name)?.children ?? []
  }
  return entries
}
