// Which folders of a tree are open. They are remembered by path, as a long list draws only the rows in view.
import { SvelteSet } from "svelte/reactivity"
import type { FileTree } from "../store/file-tree.svelte.ts"
import type { TreeEntry } from "../store/listings.ts"
import { pathParts } from "../store/paths.ts"

export class OpenFolders {
  readonly #tree: FileTree
  readonly #paths = new SvelteSet<string>()

  constructor(tree: FileTree) {
    this.#tree = tree
  }

  /** A folder that has lost its listing, as it vanished for a while or the project changed, is closed again. */
  isOpen = (folder: TreeEntry) =>
    this.#paths.has(folder.path) && (folder.children !== undefined || this.#isListing(folder))

  open(folder: Pick<TreeEntry, "type" | "path">) {
    this.#paths.add(folder.path)
    void this.#tree.loadDirectory(folder)
  }

  /** Those on show, for the tree of another tab. */
  get openPaths() {
    return [...this.#paths].filter((path) => this.#tree.find(path)?.children)
  }

  adopt(paths: readonly string[]) {
    this.#paths.clear()
    for (const path of paths) this.open({ type: "directory", path })
  }

  /** Opens the folders that a file lies in, as far as the tree has them. */
  async reveal(file: string) {
    const names = pathParts(file).slice(0, -1)
    for (const [index] of names.entries()) {
      const folder = this.#tree.find(names.slice(0, index + 1).join("/"))
      if (!folder) return
      this.#paths.add(folder.path)
      await this.#tree.loadDirectory(folder)
    }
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
