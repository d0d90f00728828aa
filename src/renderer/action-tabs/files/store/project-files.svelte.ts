// The state of one files tab: its project's tree, its open document, and the operations that change both.
import {
  type FileImportResult,
  type FileMove,
  type FileOperationResult,
  MAX_FILE_SIZE,
} from "../../../../bridge/records/files.ts"
import { type WorkspaceTarget, workspaceKey } from "../../../../bridge/records/workspace.ts"
import { coalesce } from "../../../state/coalesce.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { projectOnDisk } from "../../../state/project/project-on-disk.ts"
import { samePath } from "../../tabs/tab.ts"
import { FileTree } from "./file-tree.svelte.ts"
import type { TreeEntry } from "./listings.ts"
import { OpenDocument } from "./open-document.svelte.ts"
import { isSameOrInside } from "./paths.ts"

interface Options {
  /** A file has become the open document. */
  onFileOpened: (path: string) => void
  /** The tab's file was renamed or moved to `path`, or, without one, deleted. */
  onFileMoved: (path: string | undefined) => void
}

/** The stores of all files tabs, in both panels: an entry may be renamed in one while another has it open. */
const joinedStores = new Set<ProjectFiles>()

export const createProjectFiles = (options: Options) => new ProjectFiles(options)

export class ProjectFiles {
  readonly tree = new FileTree()
  readonly document: OpenDocument

  readonly #options: Options
  #configured: WorkspaceTarget | undefined
  #initialPath = ""
  /** The project on show. Operations go to this one, also while a switch to another waits for the user's answer. */
  #loaded: WorkspaceTarget | undefined
  #loading: Promise<boolean> | undefined

  constructor(options: Options) {
    this.#options = options
    this.document = new OpenDocument(({ path }) => {
      this.#initialPath = path
      options.onFileOpened(path)
    })
  }

  /** The key of the project on show. */
  get loadedDirectory() {
    return this.#loaded ? workspaceKey(this.#loaded) : ""
  }

  get #workspace() {
    if (!this.#loaded) throw new Error("Проект не выбран")
    return this.#loaded
  }

  /** From now on the store follows the other tabs' operations on its project. Answers the way to leave. */
  joinOtherTabs() {
    joinedStores.add(this)
    return () => {
      joinedStores.delete(this)
      // A save that still waits for another would write edits that the user has given up.
      this.document.close()
    }
  }

  configure(workspace: WorkspaceTarget | undefined, initialPath = "") {
    this.#configured = workspace
    this.#initialPath = initialPath
  }

  /** Answers whether the load has started: without `force`, unsaved edits prevent it. */
  async loadFiles(force = false) {
    if (!this.#configured || (this.document.dirty && !force)) return false
    this.#loaded = this.#configured
    this.document.close()
    this.#loading = this.tree.load(this.#loaded)
    if (await this.#loading) await this.loadInitialPath()
    return true
  }

  async loadInitialPath() {
    const isLoaded = this.#configured && workspaceKey(this.#configured) === this.loadedDirectory && !this.tree.loading
    if (!isLoaded || !this.#initialPath || samePath(this.#initialPath, this.document.selectedPath)) return
    await this.loadPath(this.#initialPath)
  }

  async loadPath(path: string, confirmed = false) {
    if (this.#loaded) await this.document.load(this.#loaded, path, confirmed)
  }

  openLargeFile = async () => {
    const asked = this.document.fileContent
    if (asked?.status === "confirmation-required") await this.loadPath(asked.path, true)
  }

  /** Shows no progress, and keeps edits and open folders. */
  refreshFiles = coalesce(async () => {
    while (this.tree.loading) await this.#loading
    await Promise.all([this.tree.refresh(), this.document.refresh()])
    // A full load that failed has not come to the tab's file.
    if (!this.tree.error && !this.document.selectedPath) await this.loadInitialPath()
  })

  /** One file at a time, so that no more than one is held in memory. */
  async importFiles(files: readonly File[]): Promise<FileImportResult> {
    const workspace = this.#workspace
    const result: FileImportResult = { imported: [], skipped: [] }
    try {
      for (const file of files) {
        // A dropped folder is listed like a file, and only the reading fails.
        const data = file.size > MAX_FILE_SIZE ? undefined : await file.arrayBuffer().catch(() => undefined)
        const { imported, skipped } = data
          ? await desktopApi.importProjectFiles(workspace, [{ name: file.name, data }])
          : { imported: [], skipped: [file.name] }
        result.imported.push(...imported)
        result.skipped.push(...skipped)
      }
    } finally {
      if (result.imported.length > 0) {
        const listed = this.refreshFiles()
        void projectOnDisk(workspace).lookAgain()
        await listed
      }
    }
    return result
  }

  renameFile(path: string, name: string) {
    return this.#change(desktopApi.renameProjectFile(this.#workspace, path, name), (store, renamed) => {
      store.tree.rebase(path, renamed.path)
      store.#follow([{ source: path, target: renamed.path }])
    })
  }

  createDirectory(parentPath: string, name: string) {
    return this.#change(desktopApi.createProjectDirectory(this.#workspace, parentPath, name))
  }

  createFile(parentPath: string, name: string) {
    return this.#change(desktopApi.createProjectFile(this.#workspace, parentPath, name))
  }

  async moveFiles(paths: readonly string[], targetPath: string) {
    const moving = desktopApi.moveProjectFiles(this.#workspace, paths, targetPath)
    const answer = await this.#change(moving, (store, { moves }) => store.#follow(moves))
    // Some of the files may have moved all the same.
    if (answer.status !== "ready") await this.refreshFiles()
    return answer
  }

  /** Deletes only what the user has seen: the entry as it was listed, and its text as the editor shows it. */
  async deleteFile(entry: TreeEntry): Promise<FileOperationResult> {
    const { path } = entry
    const [workspace, { savedContent }] = [this.#workspace, this.document]
    this.document.endRedo()
    await this.refreshFiles()
    const isOtherText = isSameOrInside(path, this.document.selectedPath) && this.document.savedContent !== savedContent
    const isOtherEntry = this.#loaded !== workspace || JSON.stringify(this.tree.find(path)) !== JSON.stringify(entry)
    if (isOtherText || isOtherEntry) {
      return { status: "unavailable", message: "На диске уже не то, что было показано. Проверьте и повторите попытку" }
    }
    return this.#change(desktopApi.deleteProjectFile(workspace, path), (store) => {
      const { selectedPath, activeFileContent, dirty } = store.document
      // Another tab's edits were out of sight when the user agreed, and are now the only copy of that text.
      if (dirty && store !== this) return
      if (!isSameOrInside(path, selectedPath) && !isSameOrInside(path, activeFileContent?.path)) return
      store.document.close()
      store.#moveTo(undefined)
    })
  }

  async revealFile(path: string) {
    return this.#loaded ? desktopApi.revealProjectFile(this.#loaded, path) : false
  }

  /** Applies a successful operation and lists the tree again, in every tab that shows the project by then. */
  async #change<Answer extends { status: string }>(
    operation: Promise<Answer>,
    apply?: (store: ProjectFiles, answer: Extract<Answer, { status: "ready" }>) => void,
  ) {
    const workspace = this.#workspace
    const project = workspaceKey(workspace)
    const answer = await operation
    if (answer.status !== "ready") return answer
    const stores = [...new Set([this, ...joinedStores])].filter((store) => store.loadedDirectory === project)
    for (const store of stores) apply?.(store, answer as Extract<Answer, { status: "ready" }>)
    // Begun first: the user looks at the tree, and Git would keep the host busy.
    const listed = Promise.all(stores.map((store) => store.refreshFiles()))
    void projectOnDisk(workspace).lookAgain()
    await listed
    return answer
  }

  #follow(moves: readonly FileMove[]) {
    const before = this.document.selectedPath
    this.document.follow(moves)
    if (this.document.selectedPath !== before) this.#moveTo(this.document.selectedPath)
  }

  #moveTo(path: string | undefined) {
    this.#initialPath = path ?? ""
    this.#options.onFileMoved(path)
  }
}
