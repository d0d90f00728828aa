/** A project's approval mode as the host keeps it. A change shows at once and is taken back when the host refuses. */
import type { ApprovalMode, SettableApprovalMode } from "../../../../bridge/records/chat.ts"
import type { WorkspaceTarget } from "../../../../bridge/records/workspace.ts"
import { toasts } from "../../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../../state/desktop-api.ts"
import { errorMessage } from "../../../state/errors.ts"
import { Latest } from "../../../state/latest.ts"

export class ApprovalModeState {
  /** Absent until it is loaded. */
  mode = $state<ApprovalMode>()
  activity = $state<"loading" | "applying">()
  readonly #latest = new Latest()

  async load(workspace: WorkspaceTarget | undefined) {
    const isCurrent = this.#latest.begin()
    // Another project's rights must never be shown for this one, even when the load fails.
    this.mode = undefined
    this.activity = workspace && "loading"
    if (!workspace) return
    try {
      const mode = await desktopApi.getApprovalMode(workspace)
      if (isCurrent()) this.mode = mode
    } catch (error) {
      if (isCurrent()) toasts.error(errorMessage(error, "Не удалось загрузить режим подтверждений"))
    }
    if (isCurrent()) this.activity = undefined
  }

  /** The file that holds the mode may have changed. Until the answer comes, and after a failure, the known one stays. */
  async refresh(workspace: WorkspaceTarget | undefined) {
    if (!workspace || !this.mode || this.activity) return
    const isCurrent = this.#latest.watch()
    const mode = await desktopApi.getApprovalMode(workspace).catch(() => undefined)
    if (mode && isCurrent()) this.mode = mode
  }

  async apply(workspace: WorkspaceTarget, mode: SettableApprovalMode) {
    const previous = this.mode
    if (this.activity || mode === previous) return
    const isCurrent = this.#latest.begin()
    this.mode = mode
    this.activity = "applying"
    try {
      const change = await desktopApi.setApprovalMode({ workspace, mode })
      if (isCurrent()) this.mode = change.mode
    } catch (error) {
      if (!isCurrent()) return
      this.mode = previous
      toasts.error(errorMessage(error, "Не удалось изменить режим подтверждений"))
    }
    if (isCurrent()) this.activity = undefined
  }
}
