// What the agent may do in a project without asking. The host says what counts; a choice shows at once, and is taken
// back when the host refuses it.
import type { ApprovalMode, SettableApprovalMode } from "../../../bridge/records/chat.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../desktop-api.ts"
import { errorMessage } from "../errors.ts"
import { SharedAnswer } from "./shared-answer.ts"

export class ProjectApproval {
  readonly #workspace: WorkspaceTarget
  readonly #counting: SharedAnswer<ApprovalMode>
  /** Until the host has answered. */
  #chosen = $state<SettableApprovalMode>()

  /** `follow` is run by whoever reads the mode. */
  constructor(workspace: WorkspaceTarget, follow: () => void) {
    this.#workspace = workspace
    this.#counting = new SharedAnswer(() => desktopApi.getApprovalMode(workspace), follow)
  }

  /** Absent while nobody knows it. */
  get mode(): ApprovalMode | undefined {
    const counting = this.#counting.value
    return this.#chosen ?? counting
  }
  get error() {
    return this.#counting.error
  }
  get isAwaited() {
    return this.#counting.isAwaited
  }
  /** Until then nobody can have seen what counts. Absent once it is known, or known to be unreadable. */
  get arrival() {
    return this.#counting.arrival
  }
  get isApplying() {
    return this.#chosen !== undefined
  }

  refresh = () => this.#counting.refresh()

  async choose(mode: SettableApprovalMode) {
    if (this.#chosen || mode === this.mode) return
    this.#chosen = mode
    await desktopApi
      .setApprovalMode({ workspace: this.#workspace, mode })
      .catch((error) => toasts.error(errorMessage(error, "Не удалось изменить режим подтверждений")))
    await this.refresh()
    this.#chosen = undefined
  }
}
