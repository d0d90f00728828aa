// The host lists one directory at a time. The listings are kept by path, the root's under "", and the tree is made
// of them.
import { byTypeAndName, type ProjectFileEntry } from "../../../../bridge/records/files.ts"
import { rebasePath } from "./paths.ts"

export interface TreeEntry extends ProjectFileEntry {
  /** Absent until the directory has been listed. */
  children?: readonly TreeEntry[]
}

export type Listings = ReadonlyMap<string, readonly ProjectFileEntry[]>

export const buildTree = (listings: Listings, path = ""): TreeEntry[] =>
  (listings.get(path) ?? []).map((entry) =>
    entry.type === "directory" && listings.has(entry.path)
      ? { ...entry, children: buildTree(listings, entry.path) }
      : entry,
  )

/** Without the listings of directories that their parents no longer name. */
export function reachableListings(listings: Listings): Listings {
  const kept = new Map([["", listings.get("") ?? []]])
  // The loop also visits what it adds.
  for (const entries of kept.values()) {
    for (const { type, path } of entries) {
      const listing = type === "directory" && listings.get(path)
      if (listing) kept.set(path, listing)
    }
  }
  return kept
}

/** The renamed entry takes its new place at once: rows that move later slip from under the pointer. */
export function rebaseListings(listings: Listings, from: string, to: string): Listings {
  const rebase = (entry: ProjectFileEntry) => {
    const path = rebasePath(entry.path, from, to)
    return path === entry.path ? entry : { ...entry, path, name: path.slice(path.lastIndexOf("/") + 1) }
  }
  const rebased = (entries: readonly ProjectFileEntry[]) => entries.map(rebase).sort(byTypeAndName)
  return new Map([...listings].map(([path, entries]) => [rebasePath(path, from, to), rebased(entries)]))
}
