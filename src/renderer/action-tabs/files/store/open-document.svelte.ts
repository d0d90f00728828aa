// The file that a files tab shows: reading it, its edits, and saving them. The agent writes the same files, so the
// disk is read again before every save and whenever a document without edits may be outdated.
import type { FileMove, ProjectFileReadResult } from "../../../../bridge/records/files.ts"
import type { WorkspaceTarget } from "../../../../bridge/records/workspace.ts"
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { coalesce } from "../../../state/coalesce.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { errorMessage } from "../../../state/errors.ts"
import { type IsCurrent, Latest } from "../../../state/latest.ts"
import { projectOnDisk } from "../../../state/project/project-on-disk.ts"
import { applyMoves } from "./paths.ts"

export type ReadyFile = Extract<ProjectFileReadResult, { status: "ready" }>

/** So long edits that were taken back can be had again. The text from the disk would replace them for good. */
const REDO_MS = 3000

export class OpenDocument {
  /** The file last asked for. */
  selectedPath = $state("")
  /** The answer of the last read. */
  fileContent = $state.raw<ProjectFileReadResult>()
  /** The document in the editor, with its text as last read or written. */
  activeFileContent = $state.raw<ReadyFile>()
  loadingFile = $state(false)
  saving = $state(false)
  /** A save has found another text on the disk, and waits for `overwrite` or for this to be cleared. */
  changedOnDisk = $state(false)

  readonly savedContent = $derived(this.activeFileContent?.content ?? "")
  readonly dirty = $derived(this.activeFileContent !== undefined && this.editorContent !== this.savedContent)

  readonly #onFileOpened: (file: ReadyFile) => void
  readonly #reads = new Latest()
  #editorContent = $state("")
  #workspace: WorkspaceTarget | undefined
  /** The user had to agree to the file's size. */
  #isLarge = false
  #reading: Promise<void> | undefined
  /** Runs while edits that were taken back may be wanted again. */
  #redo: ReturnType<typeof setTimeout> | undefined
  /** Set by a save that was asked for while another ran: is its document still the open one? */
  #nextSave: IsCurrent | undefined

  constructor(onFileOpened: (file: ReadyFile) => void) {
    this.#onFileOpened = onFileOpened
  }

  get editorContent() {
    return this.#editorContent
  }

  /** For the user's edits. Those that were just taken back have kept the document from following the disk. */
  set editorContent(text) {
    const wasDirty = this.dirty
    this.#editorContent = text
    if (this.dirty === wasDirty) return
    this.endRedo()
    if (!wasDirty) return
    this.#redo = setTimeout(() => {
      this.endRedo()
      void this.refresh()
    }, REDO_MS)
  }

  load(workspace: WorkspaceTarget, path: string, confirmed: boolean) {
    const isCurrent = this.#reads.begin()
    this.#workspace = workspace
    this.#isLarge = confirmed
    this.selectedPath = path
    this.fileContent = undefined
    this.loadingFile = true
    this.#reading = desktopApi
      .readProjectFile(workspace, path, confirmed)
      .catch((error) => ({ status: "unavailable" as const, message: errorMessage(error, "Не удалось открыть файл") }))
      .then((answer) => {
        if (!isCurrent()) return
        this.loadingFile = false
        this.#show(answer)
      })
    return this.#reading
  }

  /** From now on a refresh may cost edits that were taken back. */
  endRedo() {
    clearTimeout(this.#redo)
    this.#redo = undefined
  }

  /** Reads the file again, without a veil, unless that would cost edits or a very long read. */
  refresh = coalesce(async () => {
    await this.#reading
    const before = this.fileContent
    const isIdle = () => !this.dirty && !this.#redo && !this.saving && this.fileContent === before
    if (!this.#workspace || !before || before.status === "confirmation-required" || this.#isLarge || !isIdle()) return
    try {
      const answer = await desktopApi.readProjectFile(this.#workspace, this.selectedPath)
      if (isIdle()) this.#show(answer)
    } catch (error) {
      // The document stays. The listing beside this read fails too, and tells the user.
      console.warn("The open file could not be read again", error)
    }
  })

  close() {
    this.#reads.invalidate()
    this.selectedPath = ""
    this.loadingFile = false
    this.fileContent = undefined
    this.#edit(undefined)
  }

  follow(moves: readonly FileMove[]) {
    const moved = <File extends { path: string }>(file: File) => ({ ...file, path: applyMoves(file.path, moves) })
    this.selectedPath = applyMoves(this.selectedPath, moves)
    this.activeFileContent &&= moved(this.activeFileContent)
    if (this.fileContent && this.fileContent.status !== "unavailable") this.fileContent = moved(this.fileContent)
  }

  save = () => this.#save({ overwrite: false })
  overwrite = () => this.#save({ overwrite: true })

  async #save({ overwrite }: { overwrite: boolean }) {
    if (this.saving) {
      this.#nextSave = this.#reads.watch()
      return
    }
    const [workspace, file, text] = [this.#workspace, this.activeFileContent, this.editorContent]
    this.changedOnDisk = false
    if (!workspace || !file || !this.dirty) return
    const isCurrent = this.#reads.watch()
    this.saving = true
    try {
      if (!overwrite && (await this.#differsOnDisk(workspace, file, text))) {
        this.changedOnDisk = isCurrent()
        return
      }
      const answer = await desktopApi.writeProjectFile(workspace, file.path, text)
      if (answer.status === "unavailable") throw new Error(answer.message)
      void projectOnDisk(workspace).lookAgain()
      if (!isCurrent() || !this.activeFileContent) return
      this.fileContent = this.activeFileContent = { ...this.activeFileContent, content: text }
    } catch (error) {
      toasts.error(errorMessage(error, "Не удалось сохранить файл"))
    } finally {
      this.saving = false
      const isAskedAgain = this.#nextSave?.()
      this.#nextSave = undefined
      if (isAskedAgain && !this.changedOnDisk) await this.save()
    }
  }

  async #differsOnDisk(workspace: WorkspaceTarget, file: ReadyFile, text: string) {
    const onDisk = await desktopApi.readProjectFile(workspace, file.path, this.#isLarge)
    if (onDisk.status === "unavailable") throw new Error(onDisk.message)
    return onDisk.status !== "ready" || (onDisk.content !== file.content && onDisk.content !== text)
  }

  /** The question about a file's size leaves the document under it open. */
  #show(answer: ProjectFileReadResult) {
    this.fileContent = answer
    if (answer.status === "unavailable") this.#edit(undefined)
    if (answer.status !== "ready") return
    this.selectedPath = answer.path
    this.#edit(answer)
    this.#onFileOpened(answer)
  }

  #edit(file: ReadyFile | undefined) {
    this.endRedo()
    this.activeFileContent = file
    this.#editorContent = file?.content ?? ""
    this.changedOnDisk = false
  }
}
