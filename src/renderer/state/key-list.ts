// Lists of workspace or chat keys as they are stored: sorted, each key once, none blank.
import type { ChatProject } from "../../bridge/records/chat.ts"
import { type WorkspaceTarget, workspaceKey } from "../../bridge/records/workspace.ts"

export type KeyList = readonly string[]
export type Pinnable<Item> = Item & { pinned: boolean }

export function parseKeyList(text: string): KeyList {
  try {
    const stored: unknown = JSON.parse(text)
    if (!Array.isArray(stored)) return []
    // Filters, then drops duplicates, then sorts: ["b", " ", 3, "a", "b"] becomes ["a", "b"].
    return [...new Set(stored.filter((key): key is string => typeof key === "string" && key.trim() !== ""))].sort()
  } catch {
    // Nothing stored yet, or not written by us.
    return []
  }
}

/**
 * A key already there gives back the same list object, so identity tells that nothing changed;
 * otherwise the answer is a new sorted copy.
 */
export const withKey = (list: KeyList, key: string): KeyList => (list.includes(key) ? list : [...list, key].sort())

/**
 * Answers a new array even when the key was not in the list.
 */
export const withoutKey = (list: KeyList, key: string): KeyList => list.filter((each) => each !== key)

export const withoutWorkspace = (list: KeyList, workspace: WorkspaceTarget) => withoutKey(list, workspaceKey(workspace))

/**
 * Hidden wins over pinned: a project in both lists is left out. The projects keep their order, as
 * pinning only sets the flag.
 */
export const applyProjectLists = (
  projects: readonly ChatProject[],
  pinned: KeyList,
  hidden: KeyList,
): Pinnable<ChatProject>[] =>
  projects
    .filter((project) => !hidden.includes(workspaceKey(project.workspace)))
    .map((project) => ({ ...project, pinned: pinned.includes(workspaceKey(project.workspace)) }))
