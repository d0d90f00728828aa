// The global execution settings of one project's agent server while they are edited. The host checks the values.
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { SectionRequest } from "../requests/section-request.svelte.ts"
import { changedSettings, draftOf, type ExecutionDraft } from "./execution-draft.ts"

export class ExecutionForm {
  draft = $state(draftOf({}))
  #shown = draftOf({})
  dirty = $state(false)
  readonly loading = new SectionRequest()
  readonly saving = new SectionRequest()
  readonly #target

  constructor(workspace: WorkspaceTarget) {
    this.#target = { workspace, scope: "global" } as const
    void this.load()
  }

  load = () =>
    this.loading.run(
      () => desktopApi.getExecutionSettings(this.#target),
      "Не удалось загрузить настройки выполнения",
      (settings) => {
        this.#shown = draftOf(settings)
        this.draft = { ...this.#shown }
      },
    )

  set<Key extends keyof ExecutionDraft>(key: Key, value: ExecutionDraft[Key]) {
    this.draft[key] = value
    this.dirty = true
  }

  async save() {
    if (this.saving.running) return
    const draft = $state.snapshot(this.draft)
    const request = { ...this.#target, settings: changedSettings(draft, this.#shown) }
    await this.saving.run(
      () => desktopApi.saveExecutionSettings(request),
      "Не удалось сохранить настройки выполнения",
      () => {
        this.#shown = draft
        this.dirty = false
        toasts.success("Настройки выполнения сохранены")
      },
    )
  }
}
