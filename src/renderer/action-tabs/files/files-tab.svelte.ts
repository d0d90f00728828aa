// Keeps a files tab's store and its record in step, and asks before another project takes unsaved edits away.
import { sameWorkspace, type WorkspaceTarget, workspaceKey } from "../../../bridge/records/workspace.ts"
import { projectOnDisk } from "../../state/project/project-on-disk.ts"
import { unsavedEdits } from "../../state/unsaved-edits.svelte.ts"
import { whenChanged } from "../../state/when-changed.svelte.ts"
import { fileTabTitle } from "../tabs/tab.ts"
import type { FilesTabProps } from "../tabs/view-props.ts"
import { createProjectFiles } from "./store/project-files.svelte.ts"

export class FilesTabState {
  readonly store = createProjectFiles({
    onFileOpened: (path) => this.#record(path),
    onFileMoved: (path) => this.#record(path),
  })
  /** What the user is asked to give up the edits for. */
  pendingDiscard = $state.raw<() => void>()

  readonly #props: () => FilesTabProps
  #confirmedProject: WorkspaceTarget | undefined

  constructor(props: () => FilesTabProps) {
    this.#props = props
    $effect(() => this.store.joinOtherTabs())
    unsavedEdits.watch(() => this.store.document.dirty, { file: () => this.editedFile })
    whenChanged(
      () => JSON.stringify([workspaceKey(this.props.workspace), this.props.initialPath]),
      () => this.#followRecord(),
    )
    whenChanged(
      () => projectOnDisk(this.props.workspace).revision,
      (_, previous) => previous !== undefined && this.store.refreshFiles(),
    )
    whenChanged(
      () => this.store.document.dirty,
      (dirty) => {
        this.props.onDirtyChange?.(dirty)
        if (dirty) this.pin()
      },
    )
  }

  get props() {
    return this.#props()
  }

  get editedFile() {
    return this.store.document.activeFileContent?.path ?? ""
  }

  /** Until then the tab is a preview, which the next opened file replaces. */
  pin = () => {
    if (!this.props.pinned && this.store.document.selectedPath) this.props.update?.({ pinned: true })
  }

  chooseProject = (project: WorkspaceTarget) => {
    if (sameWorkspace(project, this.props.workspace)) return
    this.#unlessEditsAreKept(() => {
      this.#confirmedProject = project
      this.props.selectProject?.(project)
    })
  }

  #followRecord() {
    const { workspace, initialPath } = this.props
    this.store.configure(workspace, initialPath)
    void this.store.loadInitialPath()
    if (workspaceKey(workspace) === this.store.loadedDirectory) return

    const load = () => void this.store.loadFiles(true)
    const isConfirmed = this.#confirmedProject && sameWorkspace(this.#confirmedProject, workspace)
    this.#confirmedProject = undefined
    if (isConfirmed) load()
    else this.#unlessEditsAreKept(load)
  }

  #unlessEditsAreKept(proceed: () => void) {
    if (!this.store.document.dirty) return proceed()
    this.pendingDiscard = () => {
      this.pendingDiscard = undefined
      proceed()
    }
  }

  #record(path: string | undefined) {
    // A tab without a file has nothing to keep, and takes the next one.
    this.props.update?.({ initialPath: path, title: fileTabTitle(path), ...(!path && { pinned: false }) })
  }
}
