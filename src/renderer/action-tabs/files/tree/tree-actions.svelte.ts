// What the user does to the entries of a files tab's tree, and the notices that tell how it went.
import type { FileMoveResult, FileOperationResult } from "../../../../bridge/records/files.ts"
import { workspaceKey } from "../../../../bridge/records/workspace.ts"
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { errorMessage } from "../../../state/errors.ts"
import { whenChanged } from "../../../state/when-changed.svelte.ts"
import type { FilesTabProps } from "../../tabs/view-props.ts"
import type { TreeEntry } from "../store/listings.ts"
import type { ProjectFiles } from "../store/project-files.svelte.ts"
import { OpenFolders } from "./open-folders.ts"
import type { NewEntry } from "./rows.ts"

/** Shows a refusal or a failure, and then answers nothing. */
async function reported<Answer extends FileOperationResult | FileMoveResult>(
  operation: () => Promise<Answer>,
  fallback: string,
) {
  try {
    // Called inside the `try`, as the store may throw before it has a promise, for instance when
    // no project is loaded.
    const answer = await operation()
    // A refusal is thrown to share the `catch` with real failures, so both end in one notice.
    if (answer.status === "unavailable") throw new Error(answer.message)
    return answer as Extract<Answer, { status: "ready" }>
  } catch (error) {
    toasts.error(errorMessage(error, fallback))
    return undefined
  }
}

/**
 * Holds what the rows, the menu and the drag share: selection, open folders, and the input or
 * question on show. Operations go to the store, which lists the tree again, and their failures end
 * as notices instead of reaching the caller.
 */
export class TreeActions {
  readonly folders: OpenFolders
  /**
   * Raw state notices only assignment, so the list is replaced and not changed in place.
   */
  selectedPaths = $state.raw<readonly string[]>([])
  /**
   * Empty while no entry is being renamed.
   */
  renamingPath = $state("")
  creating = $state.raw<NewEntry>()
  pendingDelete = $state.raw<TreeEntry>()

  readonly #store: ProjectFiles
  /**
   * A function, so that each call sees the props of the moment and the watchers below can follow
   * them.
   */
  readonly #props: () => FilesTabProps

  constructor(store: ProjectFiles, props: () => FilesTabProps) {
    this.#store = store
    this.#props = props
    this.folders = new OpenFolders(store.tree)
    // The same paths would name other files there.
    whenChanged(
      () => this.projectKey,
      () => (this.selectedPaths = []),
    )
    // Adopting closes whatever was open before. Without a list the folders stay as they are.
    whenChanged(
      () => this.#props().openFolders,
      (folders) => folders && this.folders.adopt(folders),
    )
    // A hidden tree counts as having no file. Once it is shown again the value turns from empty to
    // the path, and the folders on the way are opened then. Only `false` hides; an absent
    // `treeVisible` does not.
    whenChanged(
      () => (this.#props().treeVisible === false ? "" : store.document.selectedPath),
      (path) => this.folders.reveal(path),
    )
  }

  get projectKey() {
    return workspaceKey(this.#props().workspace)
  }

  get takesContext() {
    return this.#props().addFileContext !== undefined
  }

  /** The panel decides which tab shows the file. */
  selectFile = ({ path }: TreeEntry, event: MouseEvent) => {
    if (event.ctrlKey || event.metaKey) {
      // A shorter list means that the path was selected, so it is dropped; otherwise it is added.
      // From a and b, a click on b leaves a, and a click on c gives a, b, c.
      const others = this.selectedPaths.filter((other) => other !== path)
      this.selectedPaths = others.length < this.selectedPaths.length ? others : [...others, path]
      return
    }
    // Taken before `openFile`, which may change what this tab shows. `initialPath` is read afresh
    // after it for that reason.
    const { workspace, directory, treeVisible, tabID, openFile } = this.#props()
    const { selectedPath, fileContent, dirty } = this.#store.document
    this.selectedPaths = [path]
    // The record already names this file, so no change of it would ask for another try.
    if (path === selectedPath && fileContent?.status === "unavailable") void this.#store.loadPath(path)
    const { openPaths: openFolders } = this.folders
    openFile?.(workspace, directory, path, { treeVisible, openFolders, sourceTabID: tabID, sourceDirty: dirty })
    // Another tab shows the file, and marks it there.
    if (this.#props().initialPath !== path) this.selectedPaths = []
  }

  openInNewTab({ path }: TreeEntry) {
    const { workspace, directory, treeVisible, openFile } = this.#props()
    openFile?.(workspace, directory, path, { treeVisible, openFolders: this.folders.openPaths, pinned: true })
  }

  async addToContext({ path }: TreeEntry) {
    const { workspace, addFileContext } = this.#props()
    const { activeFileContent: open, editorContent } = this.#store.document
    try {
      // The open document is taken with the editor's text, unsaved edits included. An image or a
      // file that is not open here is read through the host.
      const file =
        open?.path === path && !open.image
          ? { ...open, content: editorContent }
          : await desktopApi.readProjectFile(workspace, path)
      if (file.status === "confirmation-required") toasts.error("Сначала подтвердите открытие большого файла.")
      else if (file.status !== "ready" || file.image) toasts.error("В контекст можно добавить только текстовый файл.")
      else addFileContext?.({ kind: "file", path: file.path, content: file.content, language: file.language })
    } catch {
      toasts.error("Не удалось добавить файл в контекст.")
    }
  }

  async reveal({ path, type }: TreeEntry) {
    // A rejected call and a plain `false`, which the store also gives without a loaded project,
    // lead to the same notice.
    const isShown = await this.#store.revealFile(path).catch(() => false)
    if (!isShown) toasts.error(`Не удалось показать ${type === "file" ? "файл" : "папку"} в Проводнике`)
  }

  /** Without a name, the input only closes. So too in `create`. */
  async rename(entry: TreeEntry, name: string | undefined) {
    // Cleared before the operation, so the input is gone while the host works and does not return
    // after a failure.
    this.renamingPath = ""
    if (!name || name === entry.name) return
    await reported(() => this.#store.renameFile(entry.path, name), "Не удалось переименовать")
  }

  startCreating(kind: NewEntry["kind"], folder?: TreeEntry) {
    // The folder is opened first, so that its listing is loaded and the input can stand after what
    // it holds.
    if (folder) this.folders.open(folder)
    this.creating = { kind, parent: folder?.path ?? "" }
  }

  async create({ kind, parent }: NewEntry, name: string | undefined) {
    this.creating = undefined
    if (!name) return
    if (kind === "file") await reported(() => this.#store.createFile(parent, name), "Не удалось создать файл")
    else await reported(() => this.#store.createDirectory(parent, name), "Не удалось создать папку")
  }

  /** About the whole entry: the row of a folder holds only what the search has left of it. */
  askToDelete({ path }: TreeEntry) {
    // `deleteFile` compares this entry with the fresh tree as JSON, so a copy cut down by the
    // search would be refused. A path that is no longer listed leaves nothing to ask about.
    this.pendingDelete = this.#store.tree.find(path)
  }

  async delete(entry: TreeEntry) {
    this.pendingDelete = undefined
    await reported(() => this.#store.deleteFile(entry), "Не удалось удалить")
  }

  async move(paths: readonly string[], targetPath: string) {
    // The list is empty when a drop brought rows of another project or text that holds no paths.
    if (paths.length === 0) return void toasts.error("Не удалось определить файлы для переноса.")
    const moved = await reported(() => this.#store.moveFiles(paths, targetPath), "Не удалось переместить файлы")
    // The selection follows the files to their new paths. After a failure it stays as it was.
    if (moved) this.selectedPaths = moved.moves.map(({ target }) => target)
  }

  async import(files: readonly File[]) {
    try {
      const { imported, skipped } = await this.#store.importFiles(files)
      // Both notices may appear: of five files with two skipped, one reports three and the other
      // two.
      if (imported.length > 0) toasts.success(`Добавлено файлов: ${imported.length}.`)
      if (skipped.length === 0) return
      toasts.error(
        `Не добавлено файлов: ${skipped.length}. Файлы с такими именами уже есть, их размер превышает 500 МБ, они не читаются или это папки.`,
      )
    } catch (error) {
      // Reached when the host fails midway. Files imported before that stay, and the store has
      // already listed them again.
      toasts.error(errorMessage(error, "Не удалось добавить файлы"))
    }
  }
}
