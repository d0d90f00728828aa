/** Adds picked, dropped and pasted files to a draft, and tells the user what was left out. */
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { errorMessage } from "../../../state/errors.ts"
import type { ComposerProps } from "../props.ts"
import { isDocument } from "./file-kinds.ts"
import { fittingAttachments, MAX_DOCUMENT_BYTES } from "./limits.ts"
import { READ_FAILURE, readComposerFiles } from "./read-files.ts"

/**
 * The part of the composer's props that an intake reads and writes.
 */
type Draft = Pick<
  ComposerProps,
  "workspace" | "attachments" | "stagedDocuments" | "setAttachments" | "setStagedDocuments"
>

export class FileIntake {
  readonly #draft: () => Draft
  /**
   * The tail of the queue; each call of `add` appends to it.
   */
  #chain = Promise.resolve()

  /** `draft` is asked anew after every wait, since the user goes on editing meanwhile. */
  constructor(draft: () => Draft) {
    this.#draft = draft
  }

  /** Batches run one after another, so two of them cannot pass the total limit together. */
  add(files: readonly File[]) {
    // A throw in `#stage` skips `#attach` for this batch. The catch turns it into a toast and
    // leaves the chain resolved, so the next batch runs and callers get no rejection.
    this.#chain = this.#chain
      .then(() => this.#stage(files.filter(isDocument)))
      .then(() => this.#attach(files.filter((file) => !isDocument(file))))
      .catch((error) => void toasts.error(errorMessage(error, READ_FAILURE)))
    return this.#chain
  }

  async #stage(documents: File[]) {
    if (documents.length === 0) return
    const { workspace } = this.#draft()
    // Only a local workspace is checked for a directory.
    if (!workspace || (workspace.kind === "local" && !workspace.directory)) {
      toasts.error("Выберите проект, чтобы прикрепить документ")
      return
    }
    const fitting = documents.filter(({ size }) => size <= MAX_DOCUMENT_BYTES)
    reportCount("Размер документа не должен превышать 20 МБ. Не добавлено файлов", documents.length - fitting.length)
    if (fitting.length === 0) return

    const unreadable: string[] = []
    // Each file becomes a list of one or none, which `flat` joins in the original order. An empty
    // file still has a buffer and is kept.
    const read = fitting.map(async (file) => {
      const data = await file.arrayBuffer().catch(() => void unreadable.push(file.name))
      return data ? [{ name: file.name, data }] : []
    })
    const files = (await Promise.all(read)).flat()
    if (unreadable.length > 0) toasts.error(`${READ_FAILURE}: ${unreadable.join(", ")}`)
    if (files.length === 0) return

    const { imported, skipped } = await desktopApi.stageProjectDocuments(workspace, files)
    reportCount("Не удалось добавить документов", skipped.length)
    // Read again after the staging: the list from before would undo changes made meanwhile.
    const { stagedDocuments = [], setStagedDocuments } = this.#draft()
    if (imported.length > 0) setStagedDocuments?.([...stagedDocuments, ...imported])
  }

  async #attach(files: File[]) {
    const read = await readComposerFiles(files)
    // Nothing is awaited between this read and the setter, so no edit can slip in and be
    // overwritten.
    const { attachments = [], setAttachments } = this.#draft()
    const accepted = fittingAttachments(attachments, read.attachments)
    reportCount("Не удалось обработать файлов", read.failedCount)
    // Files refused unread and files that no longer fit share one count: 1 oversized, 3 read and 2
    // accepted give 1 + 3 - 2 = 2.
    reportCount(
      "Размер PDF не должен превышать 20 МБ, остальных вложений — 10 МБ, а общий размер — 20 МБ. Не добавлено файлов",
      read.oversizedCount + read.attachments.length - accepted.length,
    )
    if (accepted.length > 0) setAttachments?.([...attachments, ...accepted])
  }
}

/**
 * Stays silent at zero, so callers need no check of their own.
 */
function reportCount(text: string, count: number) {
  if (count > 0) toasts.error(`${text}: ${count}.`)
}
