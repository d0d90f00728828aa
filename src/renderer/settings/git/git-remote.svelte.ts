// The remote address of one project: read, saved as "origin", checked and removed.
import type { GitRemoteAccess, GitRemoteState } from "../../../bridge/records/git.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { projectOnDisk } from "../../state/project/project-on-disk.ts"
import { SectionRequest } from "../requests/section-request.svelte.ts"

/**
 * An unavailable check brings its own message. Of the other states, whatever is not "connected"
 * reads as a missing origin.
 */
function accessText(access: GitRemoteAccess) {
  if (access.status === "unavailable") return access.message
  return access.status === "connected" ? "Доступ к origin подтверждён." : "У текущего проекта нет origin."
}

/**
 * `savedUrl` is the address the host last reported and `draft` the text in the form. They are
 * equal after each answer that is shown and part as the user types.
 */
export class GitRemote {
  isRepository = $state(false)
  savedUrl = $state("")
  draft = $state("")
  accessMessage = $state("")
  confirmingDisconnect = $state(false)
  readonly loading = new SectionRequest()
  /** A save or a disconnect. Its error is the one of the form, also for a check. */
  readonly saving = new SectionRequest({ keepLate: true })
  /**
   * Separate from `saving`, so a check does not count as a running save. `check` copies its error
   * over.
   */
  readonly checking = new SectionRequest({ keepLate: true })
  readonly #workspace: WorkspaceTarget

  constructor(workspace: WorkspaceTarget) {
    this.#workspace = workspace
    void this.load()
  }

  /**
   * An error of an earlier save or check would otherwise stay beside the state that is loaded
   * anew.
   */
  load = () => {
    this.saving.error = ""
    return this.loading.run(
      () => desktopApi.getGitRemote(this.#workspace),
      "Не удалось проверить Git-репозиторий",
      (state) => this.#show(state),
    )
  }

  /**
   * The result of a check spoke of the address before this edit, so it goes.
   */
  type(draft: string) {
    this.draft = draft
    this.accessMessage = ""
  }

  /**
   * The host's answer, not the draft, becomes the saved address. It may come without one, hence
   * the two messages.
   */
  save = () =>
    this.saving.run(
      () => desktopApi.setGitRemote({ workspace: this.#workspace, url: this.draft }),
      "Не удалось подключить репозиторий",
      (state) => {
        this.#showSaved(state)
        toasts.success(state.url ? "Удалённый репозиторий подключён" : "Настройка Git обновлена")
      },
    )

  /**
   * The new state is put together here: without a url, `#show` empties both the saved address and
   * the draft. The question closes only on success.
   */
  disconnect = () =>
    this.saving.run(
      () => desktopApi.removeGitRemote(this.#workspace),
      "Не удалось отключить репозиторий",
      () => {
        this.#showSaved({ isRepository: true })
        this.confirmingDisconnect = false
        toasts.success("Удалённый репозиторий отключён")
      },
    )

  check = async () => {
    this.accessMessage = ""
    const answered = await this.checking.run(
      () => desktopApi.checkGitRemoteAccess(this.#workspace),
      "Не удалось проверить доступ к origin.",
      (access) => (this.accessMessage = accessText(access)),
    )
    // On success the callback has already set the message.
    if (answered) return
    this.saving.error = this.checking.error
    this.accessMessage = this.checking.error
  }

  /**
   * Only after a change is the project on disk looked at again, and nobody waits for it. A load
   * goes to `#show` directly.
   */
  #showSaved(state: GitRemoteState) {
    this.#show(state)
    void projectOnDisk(this.#workspace).lookAgain()
  }

  /**
   * Passing the url through `type` also clears the message of the last check.
   */
  #show({ isRepository, url = "" }: GitRemoteState) {
    this.isRepository = isRepository
    this.savedUrl = url
    this.type(url)
  }
}
