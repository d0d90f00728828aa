// What the diff area shows: a listed file or a file of a commit, from the request to its patch, its preview or a note.
import type { GitCommitEntry, GitReviewFile } from "../../../../bridge/records/git.ts"
import type { WorkspaceTarget } from "../../../../bridge/records/workspace.ts"
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { coalesce } from "../../../state/coalesce.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { errorMessage } from "../../../state/errors.ts"
import { Latest } from "../../../state/latest.ts"
import { patchHasHunks } from "../../diff/diff-models.ts"
import type { ListedFile } from "./listed-file.ts"

/**
 * A diff carries no text, as its patch already stands in the change; the other kinds bring the
 * words that are shown instead of it.
 */
type Body = { kind: "diff" } | { kind: "loading" | "preview" | "note" | "failure"; text: string }

export interface Shown {
  change: GitReviewFile
  body: Body
  /** One of the two tells where it was chosen. */
  listed?: ListedFile
  commit?: GitCommitEntry
}

export const FILE_DIFF_FAILURE = "Не удалось загрузить изменения файла"
const NO_TEXT = "Git не может показать текстовый diff: файл двоичный или не содержит текстовых изменений."

/**
 * Only the newest request may write what is shown. Each one takes its own check from the shared
 * counter and asks it again after waiting, so a slow answer for one file cannot cover a file
 * chosen later.
 */
export class ShownChange {
  current = $state.raw<Shown>()
  readonly #workspace: WorkspaceTarget
  readonly #latest = new Latest()

  constructor(workspace: WorkspaceTarget) {
    this.#workspace = workspace
  }

  clear() {
    // Without this, an answer still on its way would bring the cleared change back.
    this.#latest.invalidate()
    this.current = undefined
  }

  showListed = async (listed: ListedFile) => {
    const isCurrent = this.#latest.begin()
    const show = (change: GitReviewFile, body: Body) => {
      // Checked at each call, so the steps below may call it freely: once a newer request has
      // begun, it does nothing.
      if (isCurrent()) this.current = { change, body, listed }
    }
    show(listed, { kind: "loading", text: "Загружаю изменения файла…" })
    try {
      const change = await this.diffOf(listed)
      // A request that is no longer current also leaves here, which spares it the second call to
      // the host. For a current one, a patch without hunks leads on to the preview.
      if (!isCurrent() || patchHasHunks(change.patch)) return show(change, { kind: "diff" })
      show(change, { kind: "loading", text: "Загружаю текстовую версию файла…" })
      show(change, await this.#previewOf(listed))
    } catch (error) {
      show(listed, { kind: "failure", text: errorMessage(error, FILE_DIFF_FAILURE) })
    }
  }

  /** Shows the listed file anew if its lines are no longer those on show. */
  refresh = coalesce(async () => {
    const listed = this.current?.listed
    const isCurrent = this.#latest.watch()
    // The list beside it tells why Git cannot be asked.
    const change = listed && (await this.diffOf(listed).catch(() => undefined))
    // An equal patch leaves the body alone, so what is on show does not fall back to the loading
    // text on each refresh.
    if (change && isCurrent() && change.patch !== this.current?.change.patch) await this.showListed(listed)
  })

  showCommitted = async (commit: GitCommitEntry, path: string) => {
    const isCurrent = this.#latest.begin()
    // Stands in until the commit's patch arrives, and stays beside the message if it never does.
    const unknown: GitReviewFile = { file: path, patch: "", additions: 0, deletions: 0, status: "modified" }
    this.current = { change: unknown, body: { kind: "loading", text: "Загружаю изменения коммита…" }, commit }
    try {
      const change = await desktopApi.getGitCommitFileDiff({ workspace: this.#workspace, commitID: commit.id, path })
      // No preview is asked for here: a patch without hunks ends in the note.
      const body: Body = patchHasHunks(change.patch) ? { kind: "diff" } : { kind: "note", text: NO_TEXT }
      if (isCurrent()) this.current = { change, body, commit }
    } catch (error) {
      // The failure of a request that has been replaced stays silent, with neither a body nor a
      // toast.
      if (!isCurrent()) return
      const text = errorMessage(error, "Не удалось загрузить изменения коммита")
      this.current = { change: unknown, body: { kind: "failure", text }, commit }
      toasts.error(text)
    }
  }

  /**
   * A rejection goes to the caller: showListed turns it into a failure body, while refresh drops
   * it and keeps what is shown.
   */
  diffOf({ file, section }: ListedFile) {
    return desktopApi.getGitReviewFileDiff({ workspace: this.#workspace, path: file, section })
  }

  /** Git takes UTF-16 for binary; the host can still give its text. */
  #previewOf({ file, section }: ListedFile): Promise<Body> {
    // Both outcomes become a body, so a failed preview gets its own words and not those for a
    // failed diff.
    return desktopApi.getGitReviewFilePreview({ workspace: this.#workspace, path: file, section }).then(
      (preview): Body =>
        preview.status === "ready"
          ? { kind: "preview", text: preview.content }
          : { kind: "note", text: preview.message || NO_TEXT },
      (): Body => ({ kind: "failure", text: "Не удалось загрузить текстовую версию файла" }),
    )
  }
}
