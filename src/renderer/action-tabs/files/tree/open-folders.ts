// Which folders of a tree are open. They are remembered by path, as a long list draws only the rows in view.
import { SvelteSet } from "svelte/reactivity"
import type { FileTree } from "../store/file-tree.svelte.ts"
import type { TreeEntry } from "../store/listings.ts"

export class OpenFolders {
  readonly #tree: FileTree
  readonly #paths = new SvelteSet<string>()

  constructor(tree: FileTree) {
    this.#tree = tree
  }

  /** A folder that has lost its listing, as it vanished for a while or the project changed, is closed again. */
  isOpen = (folder: TreeEntry) =>
    this.#paths.has(folder.path) && (folder.children !== undefined || this.#isListing(folder))

  open(folder: TreeEntry) {
    this.#paths.add(folder.path)
    void this.#tree.loadDirectory(folder)
  }

  toggle(folder: TreeEntry) {
    if (this.#isListing(folder)) return
    if (this.isOpen(folder)) this.#paths.delete(folder.path)
    else this.open(folder)
  }

  #isListing(folder: TreeEntry) {
    return this.#tree.loadingDirectories.includes(folder.path)
  }
}
