// The state of the host's updater, and the two steps that the user starts.
import type { UpdateStatus } from "../../../bridge/records/app.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { errorMessage } from "../../state/errors.ts"
import { unsavedEdits } from "../../state/unsaved-edits.svelte.ts"

/** Create it while a component starts. */
export class AppUpdate {
  status = $state.raw<UpdateStatus>({ status: "unavailable" })

  constructor() {
    const adopt = (status: UpdateStatus) => {
      this.status = status
    }
    $effect(() => {
      // Without an answer no update is offered until the host pushes one.
      desktopApi.getUpdateStatus().then(adopt, () => {})
      return desktopApi.onUpdateEvent(adopt)
    })
  }

  download = () => this.#run(desktopApi.downloadUpdate, "Не удалось скачать обновление")
  /** Restarts the app. */
  install = () => unsavedEdits.guard(() => this.#run(desktopApi.installUpdate, "Не удалось установить обновление"))

  async #run(step: () => Promise<UpdateStatus>, fallback: string) {
    try {
      this.status = await step()
      if (this.status.status === "error") toasts.error(this.status.message || fallback)
    } catch (error) {
      toasts.error(errorMessage(error, fallback))
    }
  }
}
