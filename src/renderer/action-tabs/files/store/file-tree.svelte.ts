// The listed part of a project's tree.
import type { WorkspaceTarget } from "../../../../bridge/records/workspace.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { errorMessage } from "../../../state/errors.ts"
import { type IsCurrent, Latest } from "../../../state/latest.ts"
import { projectOnDisk } from "../../../state/project/project-on-disk.ts"
import { buildTree, type Listings, reachableListings, rebaseListings, type TreeEntry } from "./listings.ts"
import { isSameOrInside } from "./paths.ts"

/**
 * `load` starts a project, `loadDirectory` adds a folder to it and `refresh` renews what is known.
 * All three share one map, so each checks after its wait whether its answer may still go in.
 */
export class FileTree {
  loading = $state(false)
  /** Why the last listing failed. */
  error = $state("")
  loadingDirectories = $state.raw<readonly string[]>([])

  /**
   * Replaced as a whole and never changed in place: a raw state notices only a new map, and
   * `files` is derived from it.
   */
  #listings = $state.raw<Listings>(new Map())
  readonly files = $derived(buildTree(this.#listings))

  #workspace: WorkspaceTarget | undefined
  readonly #loads = new Latest()
  readonly #refreshes = new Latest()

  /** Starts afresh. Answers whether this load is still the newest and has succeeded. */
  async load(workspace: WorkspaceTarget) {
    const isCurrent = this.#loads.begin()
    // A refresh still under way asked for the previous project and would mix its entries into the
    // new one.
    this.#refreshes.invalidate()
    this.#workspace = workspace
    this.#listings = new Map()
    this.loadingDirectories = []
    this.error = ""
    this.loading = true
    const listed = await this.#list([""], isCurrent)
    // Folders may have been listed meanwhile.
    if (listed) this.#listings = new Map([...this.#listings, ...listed])
    // An outdated load leaves the flag alone, because the newer one is still waiting.
    if (isCurrent()) this.loading = false
    return listed !== undefined
  }

  async loadDirectory({ type, path }: Pick<TreeEntry, "type" | "path">) {
    if (type !== "directory" || this.#listings.has(path) || this.loadingDirectories.includes(path)) return
    // Tied to the full load that is current now, without starting one: folders opened side by side
    // don't outdate each other, but another project outdates them all.
    const isCurrent = this.#loads.watch()
    this.loadingDirectories = [...this.loadingDirectories, path]
    const listed = await this.#list([path], isCurrent)
    // What a refresh has brought meanwhile is newer, and stays.
    if (listed) this.#listings = new Map([...listed, ...this.#listings])
    // After a newer `load` the list has been emptied, and the same path in it would belong to the
    // new project.
    if (isCurrent()) this.loadingDirectories = this.loadingDirectories.filter((other) => other !== path)
  }

  /** Lists every known directory again. One that was first listed meanwhile keeps that listing. */
  async refresh() {
    // The root is asked for even when nothing is known, so a refresh also recovers from a failed
    // first load.
    const paths = new Set(["", ...this.#listings.keys(), ...this.loadingDirectories])
    const listed = await this.#list([...paths], this.#refreshes.begin())
    if (!listed || !this.#workspace) return
    const listings = reachableListings(new Map([...this.#listings, ...listed]))
    // Equal listings keep the old map, so the tree is not built again and the terminals are not
    // hurried.
    if (JSON.stringify([...listings]) === JSON.stringify([...this.#listings])) return
    this.#listings = listings
    projectOnDisk(this.#workspace).terminals.quicken()
  }

  find(path: string) {
    // Goes down only into the entry that holds the path. For "src/pay/a.ts" that is "src", then
    // "src/pay"; a folder without a listing ends the search with nothing.
    const find = (entries: readonly TreeEntry[]): TreeEntry | undefined => {
      const entry = entries.find((it) => isSameOrInside(it.path, path))
      return entry?.path === path ? entry : entry && find(entry.children ?? [])
    }
    return find(this.files)
  }

  rebase(from: string, to: string) {
    // Its answers would still carry the old paths and undo the rename.
    this.#refreshes.invalidate()
    this.#listings = rebaseListings(this.#listings, from, to)
  }

  /** Nothing when a listing has failed or the answers are outdated. */
  async #list(paths: readonly string[], isCurrent: IsCurrent): Promise<Listings | undefined> {
    const workspace = this.#workspace
    if (!workspace) return undefined
    try {
      const list = async (path: string) => [path, await desktopApi.listProjectFiles(workspace, path)] as const
      // One failure fails them all, so a refresh never puts in half of its answers.
      const listings = await Promise.all(paths.map(list))
      if (!isCurrent()) return undefined
      this.error = ""
      return new Map(listings)
    } catch (error) {
      if (isCurrent()) this.error = errorMessage(error, "Не удалось прочитать файлы проекта")
      return undefined
    }
  }
}
