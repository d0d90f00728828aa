// The items of the tree's context menu, for an entry or for the empty room under the rows.
import type { LucideIcon } from "@lucide/svelte"
import AtSign from "@lucide/svelte/icons/at-sign"
import FilePlus from "@lucide/svelte/icons/file-plus"
import FolderOpen from "@lucide/svelte/icons/folder-open"
import FolderPlus from "@lucide/svelte/icons/folder-plus"
import Pencil from "@lucide/svelte/icons/pencil"
import SquareArrowOutUpRight from "@lucide/svelte/icons/square-arrow-out-up-right"
import Trash2 from "@lucide/svelte/icons/trash-2"
import type { ContextMenuItem } from "../../../kit/index.ts"
import type { TreeEntry } from "../store/listings.ts"
import type { TreeActions } from "./tree-actions.svelte.ts"

/**
 * `run` belongs to the click on the item; building the menu changes nothing.
 */
interface Item extends ContextMenuItem {
  icon: LucideIcon
  run: () => void
}

export const deleteLabel = (entry: TreeEntry) => (entry.type === "file" ? "Удалить файл" : "Удалить папку")

export function entryMenu(actions: TreeActions, entry: TreeEntry | undefined): Item[] {
  // Serves two menus. With a directory its path becomes the parent of the new folder, and without
  // an entry `startCreating` falls back to the root.
  const newFolder = { label: "Новая папка", icon: FolderPlus, run: () => actions.startCreating("folder", entry) }
  if (!entry) return [{ label: "Новый файл", icon: FilePlus, run: () => actions.startCreating("file") }, newFolder]

  // These fit files and directories alike. Renaming and deleting only set state here: the disk is
  // touched later, by `rename` and `delete`.
  const common = [
    { label: "Показать в Проводнике", icon: FolderOpen, run: () => actions.reveal(entry) },
    { label: "Переименовать", icon: Pencil, run: () => (actions.renamingPath = entry.path) },
    { label: deleteLabel(entry), icon: Trash2, destructive: true, run: () => actions.askToDelete(entry) },
  ]
  // The items below open or read the path as a file, so a directory gets its menu before them.
  if (entry.type === "directory") return [...common, newFolder]

  const open = { label: "Открыть в новой вкладке", icon: SquareArrowOutUpRight, run: () => actions.openInNewTab(entry) }
  const toContext = { label: "Добавить в контекст", icon: AtSign, run: () => actions.addToContext(entry) }
  // Without a receiver for the context, `addToContext` would read the file and hand it to nobody,
  // so the item is left out.
  return actions.takesContext ? [open, toContext, ...common] : [open, ...common]
}
