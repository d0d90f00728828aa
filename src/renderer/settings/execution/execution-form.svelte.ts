// The global execution settings of one project's agent server while they are edited. The host checks the values.
import type { ExecutionSettings } from "../../../bridge/records/agent-settings.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { rebased } from "../requests/rebased.ts"
import { SectionRequest } from "../requests/section-request.svelte.ts"
import { changedSettings, draftOf, type ExecutionDraft } from "./execution-draft.ts"

/**
 * Shared by the first load and the reading after a save, which make the same request.
 */
const LOAD_FAILED = "Не удалось загрузить настройки выполнения"

export class ExecutionForm {
  draft = $state(draftOf({}))
  /**
   * The draft as the host last gave or accepted it. A save compares the edits with it.
   */
  #shown = draftOf({})
  /**
   * Set by every edit, also by one that restores the old value; no comparison is made.
   */
  dirty = $state(false)
  readonly loading = new SectionRequest()
  readonly saving = new SectionRequest()
  /**
   * Kept apart from `loading`, so that reading again after a save does not count as the first
   * load.
   */
  readonly #rereading = new SectionRequest()
  readonly #target

  constructor(workspace: WorkspaceTarget) {
    this.#target = { workspace, scope: "global" } as const
    void this.load()
  }

  load = () => this.loading.run(this.#read, LOAD_FAILED, this.#show)

  set<Key extends keyof ExecutionDraft>(key: Key, value: ExecutionDraft[Key]) {
    this.draft[key] = value
    this.dirty = true
  }

  async save() {
    // A second press during a save does nothing.
    if (this.saving.running) return
    // A plain copy from before the request. On success it becomes `#shown`, and typing in the
    // meantime must not reach it.
    const draft = $state.snapshot(this.draft)
    const request = { ...this.#target, settings: changedSettings(draft, this.#shown) }
    const isSaved = await this.saving.run(
      () => desktopApi.saveExecutionSettings(request),
      "Не удалось сохранить настройки выполнения",
      () => {
        this.#shown = draft
        this.dirty = false
        toasts.success("Настройки выполнения сохранены")
      },
    )
    // By now the server also goes by what was changed in the files by hand.
    if (isSaved) await this.#rereading.run(this.#read, LOAD_FAILED, this.#show)
  }

  #read = () => desktopApi.getExecutionSettings(this.#target)

  #show = (settings: ExecutionSettings) => {
    const next = draftOf(settings)
    // Needs the old `#shown` beside the new values to tell the user's edits from what was merely
    // loaded, so `#shown` is replaced only afterwards.
    this.draft = rebased($state.snapshot(this.draft), this.#shown, next)
    this.#shown = next
  }
}
